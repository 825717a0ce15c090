#include "containers/project_clones.h"
#include "containers/worktree_projection.h"
#include "testing/error_text.h"
#include "testing/git_sandbox.h"

#include <gmock/gmock.h>

namespace zelvik::containers {
namespace {

using ::testing::AllOf;
using testing::errorText;
using ::testing::HasSubstr;
using ::testing::Not;
using ::testing::StartsWith;

Context const forever = Context::background();

struct WorkspacesTest : ::testing::Test, testing::GitSandbox {
    WorkspacesTest() { std::filesystem::create_directory(temporary); }

    Path const temporary = home / "tmp";
    testing::EnvironmentVariable const temporaryFolder { "TMPDIR", temporary.native() };
};

// Each mount as "host container", with the host's path relative to the home folder.
std::string describe(WorktreeProjection const& projection, Path const& home)
{
    std::string text;
    for (auto const& [host, container, isReadOnly] : projection.Mounts) {
        auto const source = isReadOnly && host.native().find("zelvik-sandbox-git-") != std::string::npos
            ? host.filename()
            : host.lexically_relative(home);
        text += fmt::format("{} {}{}\n", source.native(), container, isReadOnly ? " ro" : "");
    }
    return text;
}

TEST_F(WorkspacesTest, ShowsALinkedWorktreeWithoutItsSecrets)
{
    auto const source = repository("source");
    git(source, { "remote", "add", "origin", "https://ada:pa55@git.example/app" });
    auto const worktree = home / "work tree";
    git(source, { "worktree", "add", "-q", "-b", "work", worktree.native() });

    auto projection = ProjectWorktree(worktree / "").value();
    EXPECT_EQ(describe(*projection, home.path()),
        "work tree /workspace\nsource/.git /repo-git ro\ngit /workspace/.git ro\nconfig /repo-git/config ro\n");
    EXPECT_EQ(readFile(projection->Mounts[2].Host).value(), "gitdir: /repo-git/worktrees/work-tree\n");
    auto const configuration = projection->Mounts[3].Host.native();
    EXPECT_EQ(git({}, { "config", "--file", configuration, "core.repositoryformatversion" }), "0");
    EXPECT_THAT(readFile(configuration).value(), Not(HasSubstr("pa55")));

    projection.reset();
    EXPECT_TRUE(std::filesystem::is_empty(temporary));
}

TEST_F(WorkspacesTest, ProtectsAnOrdinaryRepository)
{
    auto const projection = ProjectWorktree(repository("source")).value();
    EXPECT_EQ(describe(*projection, home.path()),
        "source /workspace\nsource/.git /workspace/.git ro\nconfig /workspace/.git/config ro\n");
}

TEST_F(WorkspacesTest, RefusesABrokenWorktree)
{
    auto const worktree = home / "worktree";
    write(home / "elsewhere/commondir", "../common\n");
    struct {
        std::string git;
        std::string error;
    } const cases[] = {
        { "gitdir:\n", "malformed .git file in " + worktree.native() },
        { "gitdir: ../elsewhere\n",
            fmt::format("worktree git dir {0}/elsewhere is outside common git dir {0}/common", home.path().native()) },
    };
    std::filesystem::create_directory(worktree);
    EXPECT_THAT(errorText(ProjectWorktree(worktree)), StartsWith("not a git worktree: "));
    for (auto const& [content, error] : cases) {
        write(worktree / ".git", content);
        EXPECT_EQ(errorText(ProjectWorktree(worktree)), error);
    }
    EXPECT_TRUE(std::filesystem::is_empty(temporary));
}

struct ProjectClonesTest : WorkspacesTest {
    Path const source = repository("source");
    Path const remote = publish(source, "alice/app");
    WorkspaceManager clones { home / "clones" };
};

TEST_F(ProjectClonesTest, ClonesAndThenFollowsTheBranch)
{
    // Records what git gets of the token.
    auto const realGit = std::filesystem::read_symlink(bin() / "git");
    testing::addProgram(bin() / "recording/git",
        fmt::format(R"(echo "$GIT_CONFIG_KEY_0 $GIT_CONFIG_VALUE_0" >'{}'; exec {} "$@")", (home / "token").native(),
            realGit.native()));
    testing::EnvironmentVariable const path("PATH", (bin() / "recording").native());

    constexpr char url[] = "https://git.example/alice/app";
    auto const clone = clones.CloneOrUpdate(forever, url, "", "t0ken").value();
    EXPECT_EQ(clone, home / "clones/git-example-alice-app");
    EXPECT_EQ(readFile(home / "token").value(),
        "http.extraHeader Authorization: Basic eC1hY2Nlc3MtdG9rZW46dDBrZW4=\n"); // x-access-token:t0ken
    EXPECT_THAT(readFile(clone / ".git/config").value(), Not(HasSubstr("uthorization")));

    auto const latest = commit(source, "new.txt");
    git(source, { "push", "-q", remote.native(), "main", "main:feature" });
    write(clone / "README", "local change\n");
    EXPECT_EQ(clones.CloneOrUpdate(forever, url, "", "t0ken").value(), clone);
    EXPECT_EQ(readFile(clone / "README").value(), "local change\n");
    EXPECT_EQ(git(clone, { "rev-parse", "origin/feature" }), latest);
    EXPECT_EQ(errorText(clones.CloneOrUpdate(forever, url, "main", "t0ken")), "");
    EXPECT_EQ(git(clone, { "rev-parse", "HEAD" }), latest);
    EXPECT_EQ(git(clone, { "status", "--porcelain" }), "");
}

TEST_F(ProjectClonesTest, ReportsTheCauseWithoutSecrets)
{
    auto const attempt = [&](std::string const& url, std::string const& branch) {
        return errorText(clones.CloneOrUpdate(forever, url, branch, "t0ken"));
    };
    EXPECT_EQ(attempt("--upload-pack=touch x", ""), "the repository address is not valid");
    EXPECT_EQ(attempt("https://git.example/alice/app", "--detach"), "branch name \"--detach\" is not valid");
    EXPECT_THAT(attempt("https://ada:pa55@git.example/none", ""),
        AllOf(StartsWith("git clone failed: fatal: "), Not(HasSubstr("pa55"))));
    EXPECT_TRUE(std::filesystem::is_empty(home / "clones"));

    EXPECT_EQ(attempt("https://git.example/alice/app", ""), "");
    EXPECT_THAT(attempt("https://git.example/alice/app", "none"), StartsWith("git checkout none failed: fatal: "));
    EXPECT_EQ(attempt("https://git.example/alice-app", ""),
        "the folder \"git-example-alice-app\" belongs to another "
        "repository");
}

} // namespace
} // namespace zelvik::containers
