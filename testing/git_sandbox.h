// Real git repositories for one test, in an environment that has none of this computer's settings and programs.
#pragma once

#include "base/text.h"
#include "platform/child_process.h"
#include "testing/environment_variable.h"
#include "testing/script.h"
#include "testing/temporary_home.h"

#include <gtest/gtest.h>

namespace zelvik::testing {

// Sets HOME and PATH for the process. The folder bin() is the whole PATH and holds only git; add other programs with
// addProgram(). The addresses below https://git.example/ lead to the folder remotes(), with any user name and password
// of the list.
class GitSandbox {
public:
    GitSandbox()
    {
        auto const git = findProgram("git");
        EXPECT_TRUE(git);
        std::filesystem::create_directories(bin());
        std::filesystem::create_symlink(git.value_or("git"), bin() / "git");
        path_.emplace("PATH", bin().native());

        std::string settings = "[user]\nname = Ada\nemail = ada@example.com\n[init]\ndefaultBranch = main\n"
                               "[advice]\ndetachedHead = false\n";
        settings += fmt::format("[url \"{}/\"]\n", remotes().native());
        for (auto const* user : { "", "ada:pa55@", "t0ken@" })
            settings += fmt::format("insteadOf = https://{}git.example/\n", user);
        write(home / "gitconfig", settings);
    }

    Path bin() const { return home / "bin"; }
    Path remotes() const { return home / "remotes"; }

    // Runs git and returns its trimmed output. A failure fails the test.
    static std::string git(Path const& folder, std::vector<std::string> arguments)
    {
        auto const output
            = run(Context::background(), { .program = "git", .arguments = std::move(arguments), .folder = folder });
        EXPECT_TRUE(output && output->exit.succeeded()) << (output ? output->err : output.error().text());
        return output ? std::string(text::trim(output->out)) : "";
    }

    static void write(Path const& file, std::string_view content)
    {
        std::filesystem::create_directories(file.parent_path());
        EXPECT_TRUE(replaceFile(file, content, Access::Ordinary));
    }

    // Returns the new commit.
    static std::string commit(Path const& folder, std::string const& file, std::string_view content = "text\n")
    {
        write(folder / file, content);
        git(folder, { "add", "--", file });
        git(folder, { "commit", "-q", "-m", "Change " + file });
        return git(folder, { "rev-parse", "HEAD" });
    }

    // A repository with one commit on "main".
    Path repository(std::string const& name) const
    {
        Path const folder = home / name;
        std::filesystem::create_directories(folder);
        git(folder, { "init", "-q" });
        commit(folder, "README");
        return folder;
    }

    // A bare repository below remotes(), with the same branches.
    Path publish(Path const& repository, std::string const& name) const
    {
        Path const remote = remotes() / name;
        git(repository, { "clone", "-q", "--bare", repository.native(), remote.native() });
        return remote;
    }

    TemporaryHome const home;

private:
    std::optional<EnvironmentVariable> path_;
    EnvironmentVariable const home_ { "HOME", home.path().native() };
    EnvironmentVariable const settings_ { "GIT_CONFIG_GLOBAL", (home / "gitconfig").native() };
    EnvironmentVariable const noSystemSettings_ { "GIT_CONFIG_NOSYSTEM", "1" };
};

} // namespace zelvik::testing
