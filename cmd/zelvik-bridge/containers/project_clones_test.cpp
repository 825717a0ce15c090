#include "containers/project_clones.h"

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

struct ProjectClonesTest : ::testing::Test, testing::GitSandbox {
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
        "http.https://git.example/.extraHeader Authorization: Basic eC1hY2Nlc3MtdG9rZW46dDBrZW4=\n")
        << "x-access-token:t0ken, for this host only";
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
