#include "runs/worktrees.h"

#include "base/crypto.h"
#include "git/workspace.h"
#include "runs/dependencies.h"
#include "runs/dependency_links.h"
#include "runs/local_checkout.h"
#include "runs/test_runs.h"
#include "runs/worktree_commit.h"

namespace zelvik::runs {
namespace {

using ::testing::AllOf;
using ::testing::ElementsAre;
using testing::errorText;
using ::testing::HasSubstr;
using ::testing::StartsWith;
namespace fs = std::filesystem;

struct WorktreesTest : TestRuns {
    Result<Path> setup(std::string const& branch, std::string const& base = "main")
    {
        return runs.worktrees.setupWorktree(forever, source, branch, base, "run-1");
    }

    Result<Path> thread(std::string const& branch, std::string const& base = "main", std::string_view key = "42")
    {
        return runs.worktrees.setupThreadWorkspace(forever, source, RunLocation::worktree, branch, base, key);
    }

    Result<Path> checkout(std::string const& branch, std::string const& base = "main")
    {
        return runs.worktrees.setupThreadWorkspace(forever, source, RunLocation::checkout, branch, base, "42");
    }

    std::string head(Path const& folder) { return git(folder, { "rev-parse", "HEAD" }); }
};

TEST_F(WorktreesTest, StartsEachRunFromItsBase)
{
    auto const folder = setup("work").value();
    EXPECT_EQ(folder, worktrees / "run-1");
    auto const main = head(source);
    ASSERT_NE(commit(folder, "done.txt"), main);

    // A leftover of an earlier run with the same names.
    ASSERT_TRUE(setup("work"));
    EXPECT_EQ(head(folder), main);
    EXPECT_EQ(git::gitCurrentBranch(forever, folder).value(), "work");
    EXPECT_EQ(git(source, { "status", "--porcelain" }), "");
}

TEST_F(WorktreesTest, KeepsUnpushedCommitsOfABranchThatItReplaces)
{
    git(source, { "checkout", "-q", "-b", "mine" });
    auto const precious = commit(source, "precious.txt");
    EXPECT_THAT(errorText(setup("mine")), StartsWith("git worktree add: exit status ")) << "it is checked out";
    EXPECT_EQ(head(source), precious);
    EXPECT_EQ(git(source, { "branch", "--list", "mine-*" }), "");

    git(source, { "checkout", "-q", "main" });
    ASSERT_TRUE(setup("mine"));
    EXPECT_EQ(git(source, { "rev-parse", "mine-" + precious.substr(0, 8) }), precious);

    // Another branch holds these commits.
    git(source, { "branch", "copy", precious });
    git(source, { "branch", "second", precious });
    ASSERT_TRUE(runs.worktrees.setupWorktree(forever, source, "second", "main", "run-2"));
    EXPECT_EQ(git(source, { "branch", "--list", "second-*" }), "");
}

TEST_F(WorktreesTest, UsesABaseThatExistsOnlyOnOrigin)
{
    auto const develop = (git(source, { "checkout", "-q", "-b", "next" }), commit(source, "next.txt"));
    git(source, { "remote", "add", "origin", publish(source, "app").native() });
    git(source, { "fetch", "-q" });
    git(source, { "checkout", "-q", "main" });
    git(source, { "branch", "-q", "-D", "next" });

    EXPECT_EQ(head(setup("work", "next").value()), develop);
    EXPECT_EQ(head(thread("thread", "next").value()), develop);
    EXPECT_EQ(git::resolveBase(forever, source, "next"), "refs/remotes/origin/next");
    EXPECT_EQ(errorText(thread("other", "none", "43")), "base branch \"none\" was not found locally or on origin");
    EXPECT_EQ(errorText(thread("other", " ", "43")), "a thread worktree needs a base branch");
}

TEST_F(WorktreesTest, RefusesNamesThatGitWouldReadDifferently)
{
    EXPECT_EQ(errorText(setup("work", "--no-checkout")), "branch name \"--no-checkout\" is not valid");
    EXPECT_EQ(errorText(setup("+work")), "branch name \"+work\" is not valid");
    git(source, { "checkout", "-q", "-b", "second" });
    for (std::string const name : { "--detach", "+main", "@{-1}", "a..b", "HEAD" })
        EXPECT_EQ(errorText(thread(name)), "branch name " + text::quote(name) + " is not valid");
    EXPECT_EQ(errorText(thread(" ")), "a thread worktree needs a branch name");
    EXPECT_TRUE(!fs::exists(worktrees) || fs::is_empty(worktrees));
}

TEST_F(WorktreesTest, AConversationKeepsItsFolder)
{
    auto const folder = thread("thread").value();
    write(folder / "draft", "unfinished");
    EXPECT_EQ(thread("thread").value(), folder);

    git(folder, { "checkout", "-q", "-b", "detour" });
    EXPECT_EQ(errorText(thread("thread")),
        fmt::format("the thread worktree is on branch \"detour\" rather than \"thread\" and has uncommitted changes; "
                    "commit or discard them in {} to continue",
            folder.native()));
    EXPECT_EQ(readFile(folder / "draft").value(), "unfinished");

    ASSERT_TRUE(commitWorktree(forever, folder, "draft"));
    fs::create_directory(folder / "thread"); // a folder with the name of the branch
    write(folder / "thread/file", "x");
    ASSERT_TRUE(commitWorktree(forever, folder, "folder"));
    ASSERT_TRUE(thread("thread"));
    EXPECT_EQ(git::gitCurrentBranch(forever, folder).value(), "thread");

    git(folder, { "checkout", "-q", "--detach" });
    EXPECT_EQ(errorText(thread("thread")),
        "could not verify the thread worktree branch: detached HEAD; check out a branch first");
}

TEST_F(WorktreesTest, RebuildsAWorktreeThatGitCouldNotFinish)
{
    auto const folder = thread("thread").value();
    // Git was killed while it checked out the files.
    Path const state = git(folder, { "rev-parse", "--absolute-git-dir" });
    write(state / "locked", "initializing");
    fs::remove(state / "index");
    fs::remove(folder / "README");
    ASSERT_EQ(errorText(thread("thread")), "");
    ASSERT_TRUE(commitWorktree(forever, folder, "nothing has changed"));
    EXPECT_EQ(git(folder, { "ls-files" }), "README");
}

TEST_F(WorktreesTest, AThreadUsesAnExistingBranch)
{
    git(source, { "branch", "mine" });
    git(source, { "checkout", "-q", "-b", "other" });
    auto const precious = (git(source, { "checkout", "-q", "mine" }), commit(source, "precious.txt"));
    git(source, { "checkout", "-q", "main" });
    EXPECT_EQ(head(thread("mine", "").value()), precious);
}

TEST_F(WorktreesTest, NamesThreadFoldersByConversationTenantAndCheckout)
{
    // The folders of existing installations must be found again.
    auto const digest = crypto::sha256Hex(std::string("7\0\\src\\app", 10)).substr(0, 8);
    for (auto const* spelling : { "/Src/App", "/src/app/", "/src//x/../app" })
        EXPECT_EQ(threadWorkspaceDir("/w", spelling, "42", 7), Path("/w/thread-42-" + digest)) << spelling;
    EXPECT_NE(threadWorkspaceDir("/w", "/src/app", "42", 8), Path("/w/thread-42-" + digest));
}

TEST_F(WorktreesTest, WorksInTheUsersCheckoutOnlyWhenItIsClean)
{
    write(source / "draft", "unfinished");
    EXPECT_EQ(errorText(checkout("work")),
        fmt::format("the local checkout has uncommitted changes; commit or stash them in {} before starting the agent",
            source.native()));
    EXPECT_EQ(git::gitCurrentBranch(forever, source).value(), "main");
    fs::remove(source / "draft");

    ASSERT_EQ(checkout("work").value(), source);
    RunRecord const record { .ID = "run-1", .WorktreeDir = source, .Location = RunLocation::checkout };
    ASSERT_TRUE(runs.store.persistRunManifest(*makeRun(record)));
    EXPECT_TRUE(fs::exists(source / "run.json"));
    ASSERT_TRUE(commitWorktree(forever, source, "nothing"));
    EXPECT_EQ(git(source, { "log", "--format=%s" }), "Change README");
    EXPECT_TRUE(checkout("work")) << "the record doesn't block the next turn";
}

TEST_F(WorktreesTest, FollowsTheCodingToolToItsBranch)
{
    auto const run = finishedRun();
    Path const folder = worktrees / "run-1";
    auto const reconcile = [&](std::string const& branch) {
        git(folder, { "checkout", "-q", "-B", branch });
        return errorText(runs.worktrees.reconcileRunWorktreeBranch(forever, *run, "release"));
    };
    EXPECT_EQ(reconcile("feature"), "");
    EXPECT_EQ(run->record().Branch, "feature");
    EXPECT_THAT(readFile(folder / "run.json").value(), HasSubstr("\"branch\": \"feature\""));
    for (std::string const name : { "release", "Production" })
        EXPECT_EQ(
            reconcile(name), "the code agent changed its isolated worktree to protected branch " + text::quote(name));
    EXPECT_EQ(run->record().Branch, "feature");
}

TEST_F(WorktreesTest, CommitsWithoutHooksAndSignatures)
{
    auto const folder = setup("work").value();
    for (auto const* hook : { "pre-commit", "prepare-commit-msg", "commit-msg" })
        testing::addProgram(home / "hooks" / hook, "exit 1");
    git(source, { "config", "core.hooksPath", (home / "hooks").native() });
    git(source, { "config", "commit.gpgSign", "true" });
    write(folder / "new.txt", "x");
    write(folder / "config/run.json", "{}"); // the project's, unlike the one at the top
    auto const task = "code-agent: " + std::string(200'000, 'x');
    ASSERT_EQ(errorText(commitWorktree(forever, folder, task)), "");
    EXPECT_EQ(git(folder, { "log", "-1", "--format=%an %cn %B" }), "Zelvik Agent Zelvik Agent " + task);
    EXPECT_EQ(git(folder, { "ls-files" }), "README\nconfig/run.json\nnew.txt");

    auto const before = head(folder);
    ASSERT_TRUE(commitWorktree(forever, folder, "nothing"));
    EXPECT_EQ(head(folder), before);
}

TEST_F(WorktreesTest, CommitsAfterAStopThatKilledGit)
{
    auto const run = finishedRun();
    Path const folder = worktrees / "run-1";
    write(folder / "new.txt", "x");
    write(Path(git(folder, { "rev-parse", "--absolute-git-dir" })) / "index.lock", "");
    EXPECT_EQ(errorText(commitWorktree(forever, folder, "stopped")), "");
    EXPECT_EQ(git(folder, { "ls-files" }), "README\nnew.txt");

    write(source / "draft", "x");
    write(source / ".git/index.lock", "");
    EXPECT_THAT(errorText(commitWorktree(forever, source, "stopped")), StartsWith("stage code-agent worktree: "));
    EXPECT_TRUE(fs::exists(source / ".git/index.lock")) << "the user may be in the middle of a commit";
}

struct DependenciesTest : WorktreesTest {
    DependenciesTest()
    {
        commit(source, ".gitignore", "node_modules/\n.venv\n");
        commit(source, "package.json", "{}");
        write(source / "node_modules/left/index.js", "left");
        write(source / "packages/web/node_modules/left/index.js", "left");
        write(source / "node_modules/left/node_modules/right/index.js", "right");
        write(source / "src/target/draft.c", "the user's new, uncommitted folder");
    }
};

TEST_F(DependenciesTest, LinksWhatGitIgnoresAndNeverCommitsIt)
{
    auto const folder = setup("work").value();
    EXPECT_EQ(fs::read_symlink(folder / "node_modules"), source / "node_modules");
    EXPECT_EQ(fs::read_symlink(folder / "packages/web/node_modules"), source / "packages/web/node_modules");
    EXPECT_FALSE(fs::exists(folder / "src")) << "the coding tool would edit the user's files";
    EXPECT_EQ(git(folder, { "status", "--porcelain" }), "");
    ASSERT_TRUE(commitWorktree(forever, folder, "links"));
    EXPECT_EQ(git(folder, { "log", "--format=%s", "main..HEAD" }), "");

    EXPECT_TRUE(runs.store.removeWorktree({ .ID = "run-1", .Workspace = source, .WorktreeDir = folder }));
    EXPECT_EQ(readFile(source / "node_modules/left/index.js").value(), "left");
}

TEST_F(DependenciesTest, RemovesOnlyItsOwnLinks)
{
    auto const folder = setup("work").value();
    fs::create_directory(home / "python");
    fs::create_directory_symlink(home / "python", folder / ".venv");
    fs::create_directory_symlink(home / "python", source / ".venv");
    unlinkDepDirs(forever, source, source);
    EXPECT_TRUE(fs::is_symlink(source / ".venv"));
    fs::remove(source / ".venv");

    fs::remove(folder / "packages/web/node_modules");
    fs::create_directory(folder / "packages/web/node_modules"); // installed by the coding tool
    EXPECT_THAT(linkedDepDirs(forever, source, folder), ElementsAre(source / "node_modules"));

    unlinkDepDirs(forever, source, folder);
    EXPECT_FALSE(fs::is_symlink(folder / "node_modules"));
    EXPECT_FALSE(fs::is_symlink(folder / "packages/web/node_modules"));
    EXPECT_TRUE(fs::is_symlink(folder / ".venv"));
}

TEST_F(DependenciesTest, InstallsDependenciesOfItsOwnWhenTheBranchDiffers)
{
    testing::addProgram(bin() / "yarn", "echo \"yarn $*\"; echo warning >&2; pwd");
    commit(source, "yarn.lock");
    auto const folder = setup("work").value();
    EXPECT_FALSE(prepareWorktreeDependencies(forever, source, folder, "main").ran);
    EXPECT_TRUE(fs::is_symlink(folder / "node_modules"));

    // The name is one that git quotes unless asked not to.
    commit(source, "päckage/package.json");
    auto const install = prepareWorktreeDependencies(forever, source, folder, "work");
    EXPECT_TRUE(install.ran && install.ok);
    EXPECT_EQ(install.command, "yarn install");
    EXPECT_EQ(install.output, fmt::format("yarn install\nwarning\n{}\n", folder.native()));
    EXPECT_FALSE(fs::exists(fs::symlink_status(folder / "node_modules")));

    EXPECT_FALSE(manifestChangedOnBranch(forever, folder, "main"));
    commit(folder, "web/go.mod");
    EXPECT_TRUE(manifestChangedOnBranch(forever, folder, "main"));
}

} // namespace
} // namespace zelvik::runs
