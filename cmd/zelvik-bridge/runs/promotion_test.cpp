#include "runs/promotion.h"

#include "runs/test_runs.h"
#include "runs/worktree_commit.h"

namespace zelvik::runs {
namespace {

using ::testing::AllOf;
using ::testing::HasSubstr;
using ::testing::Not;
using ::testing::StartsWith;

struct PromotionTest : TestRuns {
    std::string promote() { return post("/code-agent/promote", R"({"RunID": "run-1"})"); }
};

TEST_F(PromotionTest, PushesTheBranchAndOffersAPullRequest)
{
    auto const remote = publish(source, "app");
    finishedRun();
    auto const work = commit(worktrees / "run-1", "done.txt");
    EXPECT_EQ(promote(), R"(200 {"error":"no 'origin' remote is configured to push to","pushed":false})");

    git(source, { "remote", "add", "origin", "https://ada:pa55@git.example/app" });
    EXPECT_EQ(promote(), R"(200 {"branch":"work","compareURL":"","pushed":true})") << "origin is a local path";
    EXPECT_EQ(git(remote, { "rev-parse", "work" }), work);

    testing::addProgram(bin() / "gh", R"(echo "Warning: 1 uncommitted change"; echo "https://host/pr/$7?$*")");
    EXPECT_EQ(promote(), R"(200 {"branch":"work","prURL":"https://host/pr/main?pr","pushed":true})");
}

TEST_F(PromotionTest, ThePullRequestGoesToABranchThatOriginHas)
{
    auto const remote = publish(source, "app");
    git(source, { "remote", "add", "origin", remote.native() });
    finishedRun()->change([](RunRecord& record) { record.BaseBranch = "topic"; });
    testing::addProgram(bin() / "gh", R"(echo "https://host/into/$7")");
    EXPECT_THAT(promote(), HasSubstr("/into/main\"")) << "nobody has pushed the base";

    git(source, { "push", "--quiet", "origin", "main:topic", "main:other/refs/heads/topic" });
    EXPECT_THAT(promote(), HasSubstr("/into/topic\""));
    git(source, { "push", "--quiet", "origin", ":topic" });
    EXPECT_THAT(promote(), HasSubstr("/into/main\""));

    git(source, { "remote", "set-url", "--push", "origin", remote.native() });
    git(source, { "remote", "set-url", "origin", (remotes() / "none").native() });
    EXPECT_THAT(promote(), HasSubstr("/into/topic\"")) << "origin did not answer";
}

TEST_F(PromotionTest, RunsOnlyTheHooksOfTheUsersOwnCheckout)
{
    auto const hook = [&](Path const& folder) {
        testing::addProgram(folder / ".husky/pre-push", "echo " + folder.native() + " >>" + (home / "ran").native());
    };
    git(source, { "config", "core.hooksPath", ".husky" });
    git(source, { "remote", "add", "origin", publish(source, "app").native() });
    finishedRun();
    hook(source);
    hook(worktrees / "run-1");
    testing::addProgram(bin() / "gh", "pwd >>" + (home / "ran").native());
    EXPECT_THAT(promote(), HasSubstr(R"("pushed":true)"));
    EXPECT_EQ(readFile(home / "ran").value_or(""), fmt::format("{0}\n{0}\n", source.native()));
}

TEST_F(PromotionTest, HidesThePasswordWhenThePushFails)
{
    finishedRun();
    git(source, { "remote", "add", "origin", "https://ada:s3same@127.0.0.1:1/app" });
    EXPECT_THAT(promote(),
        AllOf(StartsWith(R"(200 {"error":"git push failed: )"), HasSubstr(R"("pushed":false)"),
            Not(HasSubstr("s3same")), Not(HasSubstr("ada"))));
}

TEST_F(PromotionTest, RefusesABranchThatNobodyElseCouldCheckOut)
{
    testing::EnvironmentVariable const variables[] = {
        { "PATH", bin().native() + ":/usr/bin:/bin" }, // "git submodule" is a script
        { "GIT_CONFIG_COUNT", "1" },
        { "GIT_CONFIG_KEY_0", "protocol.file.allow" },
        { "GIT_CONFIG_VALUE_0", "always" },
    };
    git(source, { "submodule", "--quiet", "add", repository("library").native(), "lib" });
    git(source, { "commit", "-q", "-m", "Add the library" });
    auto const remote = publish(source, "app");
    git(source, { "remote", "add", "origin", remote.native() });
    for (bool const isInSource : { true, false }) {
        SCOPED_TRACE(isInSource);
        if (!isInSource) { // the user has never checked it out
            git(source, { "submodule", "--quiet", "deinit", "--force", "lib" });
            ASSERT_TRUE(removeAll(source / ".git/modules"));
        }
        auto const run = finishedRun("run-1", isInSource ? "work" : "other");
        Path const folder = run->record().WorktreeDir;
        git(folder, { "submodule", "--quiet", "update", "--init" });
        write(folder / "lib/built.o", "x"); // an output that the submodule doesn't ignore
        ASSERT_TRUE(commitWorktree(forever, *run, "work"));
        if (!isInSource)
            git(source, { "submodule", "--quiet", "deinit", "--force", "lib" });
        EXPECT_THAT(
            promote(), AllOf(StartsWith(R"(200 {"error":"git push failed: )"), HasSubstr("lib"), HasSubstr("remote")));
        EXPECT_EQ(git(remote, { "branch", "--format=%(refname:short)" }), "main");

        if (!isInSource) { // otherwise git itself looks there
            git(folder / "lib", { "push", "--quiet", "origin", "HEAD:refs/heads/published" });
            EXPECT_THAT(promote(), HasSubstr(R"("pushed":true)"));
        }
    }
}

TEST_F(PromotionTest, RefusesWhatMustNotBePushed)
{
    auto const remote = publish(source, "app");
    auto const main = git(remote, { "rev-parse", "main" });
    auto const run = finishedRun();
    git(source, { "remote", "add", "origin", remote.native() });
    commit(worktrees / "run-1", "done.txt");
    git(source, { "commit", "-q", "--amend", "-m", "Rewritten" });

    std::pair<char const*, char const*> const cases[] = {
        { " MAIN ", "400 {\"error\":\"refusing to push a protected branch\"}" },
        { "+main", "400 {\"error\":\"refusing to push a branch whose name starts with " },
        { "--mirror", "400 {\"error\":\"refusing to push a branch whose name starts with " },
        { "", "400 {\"error\":\"run has no branch to promote\"}" },
        { "refs/heads/main", "200 {\"error\":\"git push failed: " },
        { "heads/main", "200 {\"error\":\"git push failed: " },
        { "work:main", "200 {\"error\":\"git push failed: " },
    };
    for (auto const& [branch, reply] : cases) {
        run->change([&](RunRecord& record) { record.Branch = branch; });
        EXPECT_THAT(promote(), StartsWith(reply)) << branch;
    }
    run->change([](RunRecord& record) { record.State = RunState::running; });
    EXPECT_EQ(promote(), "400 {\"error\":\"run is still in progress\"}");
    EXPECT_EQ(git(remote, { "for-each-ref", "--format=%(refname) %(objectname)" }), "refs/heads/main " + main);
}

TEST(Promotion, FindsTheRepositorysPage)
{
    std::pair<char const*, char const*> const cases[] = {
        { "git@host:team/app.git", "https://host/team/app" },
        { "git@host:/team/app", "https://host/team/app" },
        { "ssh://git@host:22/team/app.git", "https://host:22/team/app" },
        { "http://host/team/app\n", "https://host/team/app" },
        { "https://ada:p@ss@host/team/@app", "https://host/team/@app" },
        { "/srv/app.git", "" },
        { "git://host/app", "" },
        { "file:///srv/app", "" },
        { "", "" },
    };
    for (auto const& [remote, page] : cases)
        EXPECT_EQ(remoteWebURL(remote), page) << remote;
    EXPECT_EQ(compareURL("https://host/app", "main", "work/1"), "https://host/app/compare/main...work/1?expand=1");
    EXPECT_EQ(compareURL("https://gitlab.host/app", "main", "x"), "https://gitlab.host/app/-/compare/main...x");
    EXPECT_EQ(firstHTTPURL("see (https://a) http://b c"), "http://b");
}

} // namespace
} // namespace zelvik::runs
