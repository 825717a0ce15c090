#include "git/repositories.h"

#include "testing/error_text.h"
#include "testing/git_sandbox.h"

#include <gmock/gmock.h>

namespace zelvik::git {
namespace {

using testing::errorText;
using ::testing::HasSubstr;
using ::testing::StartsWith;

Context const forever = Context::background();

struct RepositoriesTest : ::testing::Test, testing::GitSandbox {
    Path const source = repository("source");
    Path const remote = publish(source, "alice/app");
    ConfigStore const config { home / "config.json", { .local_data_dir = (home / "data").native() } };
    Repositories repositories { config };
};

TEST_F(RepositoriesTest, ClonesOnceAndThenRefreshes)
{
    auto const checkout = repositories.cloneOrUpdateRepo(forever, "https://ada:pa55@git.example/alice/app", "").value();
    EXPECT_EQ(checkout, home / "data/repos/git-example-alice-app") << "no password in the name";
    EXPECT_EQ(git(checkout, { "config", "remote.origin.url" }), "https://git.example/alice/app");

    write(checkout / "README", "my changes\n");
    auto const latest = commit(source, "new.txt");
    git(source, { "push", "-q", remote.native(), "main", "main:feature" });
    EXPECT_EQ(repositories.cloneOrUpdateRepo(forever, "https://git.example/alice/app.git", "").value(), checkout);
    EXPECT_EQ(git(checkout, { "rev-parse", "origin/feature" }), latest);
    EXPECT_EQ(readFile(checkout / "README").value(), "my changes\n");

    git(checkout, { "checkout", "README" });
    ASSERT_TRUE(repositories.cloneOrUpdateRepo(forever, "https://git.example/alice/app", "main"));
    EXPECT_EQ(git(checkout, { "rev-parse", "HEAD" }), latest);
}

TEST_F(RepositoriesTest, RefreshesWithTheUsersOwnSettings)
{
    write(home / "gitconfig",
        readFile(home / "gitconfig").value()
            + "[clone]\ndefaultRemoteName = upstream\n[branch]\nautoSetupMerge = false\n[checkout]\nguess = false\n");
    auto const checkout = repositories.cloneOrUpdateRepo(forever, "https://git.example/alice/app", "").value();
    for (auto const* const file : { "one", "two" }) {
        auto const latest = commit(source, file);
        git(source, { "push", "-q", remote.native(), "main:feature" });
        EXPECT_EQ(errorText(repositories.cloneOrUpdateRepo(forever, "https://git.example/alice/app", "feature")), "");
        EXPECT_EQ(git(checkout, { "rev-parse", "feature" }), latest);
    }
}

TEST_F(RepositoriesTest, NeverReusesTheFolderOfAnotherRepository)
{
    publish(source, "bob/app");
    auto const root = (home / "projects").native();
    auto const checkout
        = repositories.cloneOrUpdateRepoInRoot(forever, "https://git.example/alice/app", "", root).value();
    EXPECT_EQ(checkout, home / "projects/app");
    EXPECT_EQ(errorText(repositories.cloneOrUpdateRepoInRoot(forever, "https://git.example/bob/app", "", root)),
        "the folder \"app\" belongs to another repository; rename it or choose another destination");
}

TEST_F(RepositoriesTest, ChecksOutABranchWithoutTouchingAFolderOfThatName)
{
    commit(source, "docs/guide", "published\n");
    git(source, { "push", "-q", remote.native(), "main" });
    auto const checkout = repositories.cloneOrUpdateRepo(forever, "https://git.example/alice/app", "").value();
    write(checkout / "docs/guide", "my changes\n");
    EXPECT_THAT(errorText(repositories.cloneOrUpdateRepo(forever, "https://git.example/alice/app", "docs")),
        StartsWith("git checkout docs failed: "));
    EXPECT_EQ(readFile(checkout / "docs/guide").value(), "my changes\n");
}

TEST_F(RepositoriesTest, LeavesNothingOfAFailedClone)
{
    auto const root = (home / "projects").native();
    EXPECT_THAT(errorText(repositories.cloneOrUpdateRepoInRoot(forever, "https://git.example/none", "", root)),
        StartsWith("git clone failed: "));
    // Killed in the middle, git can't clean up itself.
    testing::addProgram(bin() / "slow/git", R"(for folder; do :; done; mkdir -p "$folder/.git"; exec sleep 1000)");
    testing::EnvironmentVariable const slow("PATH", (bin() / "slow").native() + ":/bin:/usr/bin");
    using namespace std::chrono_literals;
    EXPECT_EQ(errorText(repositories.cloneOrUpdateRepoInRoot(
                  forever.withTimeout(300ms), "https://git.example/alice/app", "", root)),
        "repository clone timed out; check the connection or credentials and retry");
    EXPECT_TRUE(std::filesystem::is_empty(root));
}

TEST_F(RepositoriesTest, ForgetsADefaultBranchThatIsGone)
{
    auto const checkout = repositories.cloneOrUpdateRepo(forever, "https://git.example/alice/app", "").value();
    git(remote, { "symbolic-ref", "HEAD", "refs/heads/gone" });
    ASSERT_TRUE(repositories.cloneOrUpdateRepo(forever, "https://git.example/alice/app", ""));
    EXPECT_EQ(git(checkout, { "for-each-ref", "--format=%(refname)", "refs/remotes" }), "refs/remotes/origin/main");
    EXPECT_FALSE(std::filesystem::exists(checkout / ".git/refs/remotes/origin/HEAD"));
}

TEST_F(RepositoriesTest, RefusesUnsafeArguments)
{
    EXPECT_EQ(errorText(repositories.cloneOrUpdateRepo(forever, "https://git.example/alice/app", "--upload-pack=x")),
        "branch name \"--upload-pack=x\" is not valid");
    EXPECT_EQ(errorText(repositories.cloneOrUpdateRepoInRoot(forever, "https://git.example/alice/app", "", "projects")),
        "the local repository folder must be an absolute path");
}

} // namespace
} // namespace zelvik::git
