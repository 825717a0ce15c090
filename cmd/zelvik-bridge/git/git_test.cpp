#include "git/git.h"

#include "git/branches.h"
#include "git/prepared_workspaces.h"
#include "git/remote_url.h"
#include "git/workspace.h"
#include "testing/error_text.h"
#include "testing/git_sandbox.h"

#include <gmock/gmock.h>

namespace zelvik::git {
namespace {

using ::testing::AllOf;
using ::testing::ElementsAre;
using testing::errorText;
using ::testing::HasSubstr;
using ::testing::Not;
using ::testing::StartsWith;

Context const forever = Context::background();

struct GitTest : ::testing::Test, testing::GitSandbox { };

TEST_F(GitTest, KeepsWarningsOutOfTheOutput)
{
    auto const checkout = repository("app");
    write(checkout / "README", "changed\n");
    std::vector<std::string> const command { "-c", "core.autocrlf=true", "diff", "--name-only" };
    auto const both = run(forever, { .program = "git", .arguments = command, .folder = checkout });
    ASSERT_THAT(both->err, StartsWith("warning: ")) << "git warns in this situation";
    EXPECT_EQ(gitRun(forever, checkout, command).value(), "README\n");
    std::string streamed;
    ASSERT_TRUE(gitStream(forever, checkout, command, [&](std::string_view piece) { streamed += piece; }));
    EXPECT_EQ(streamed, "README\n");
}

// Git would lock the index to write it, and another git that runs at that moment fails.
TEST_F(GitTest, OnlyReadsTheIndexToLookAtARepository)
{
    auto const checkout = repository("app");
    auto const index = readFile(checkout / ".git/index").value();
    std::filesystem::last_write_time(
        checkout / "README", std::filesystem::file_time_type::clock::now() - std::chrono::hours(1));
    EXPECT_EQ(gitRun(forever, checkout, { "status", "--porcelain" }).value(), "");
    EXPECT_EQ(readFile(checkout / ".git/index").value(), index);
}

TEST_F(GitTest, RunsNoProgramThatTheFolderChooses)
{
    auto const checkout = repository("app");
    auto const script = "echo \"$0\" >>" + (home / "ran").native();
    for (auto const* const name : { "post-index-change", "pre-commit", "post-commit", "post-checkout",
             "reference-transaction", "fsmonitor", "filter", "diff" })
        testing::addProgram(checkout / ".tools" / name, script);
    git(checkout, { "config", "core.hooksPath", ".tools" });
    git(checkout, { "config", "core.fsmonitor", ".tools/fsmonitor" });
    git(checkout, { "config", "diff.external", ".tools/diff" });
    for (auto const* const setting : { "filter.odd.clean", "filter.odd.smudge", "diff.odd.textconv" })
        git(checkout, { "config", setting, setting[0] == 'f' ? ".tools/filter" : ".tools/diff" });
    write(checkout / ".gitattributes", "* filter=odd diff=odd\n");
    write(checkout / "README", "changed\n");

    EXPECT_TRUE(gitRun(forever, checkout, { "status", "--porcelain" }));
    EXPECT_THAT(gitRun(forever, checkout, { "diff", "HEAD" }).value(), HasSubstr("+changed"));
    ASSERT_TRUE(gitRun(forever, checkout, { "add", "-A" }));
    ASSERT_TRUE(gitRun(forever, checkout, { "commit", "-m", "Change" }));
    ASSERT_TRUE(gitRun(forever, checkout, { "worktree", "add", "-b", "new", (home / "worktree").native() }));
    EXPECT_EQ(readFile(home / "worktree/README").value(), "changed\n");
    EXPECT_EQ(readFile(home / "ran").value_or(""), "");

    EXPECT_TRUE(gitRunEnv(forever, checkout, { .runHooks = true }, { "checkout", "--detach" }));
    EXPECT_THAT(readFile(home / "ran").value_or(""), HasSubstr("post-checkout"));
}

TEST_F(GitTest, RunsTheUsersOwnFilters)
{
    // As Git LFS does, it looks for the repository.
    testing::addProgram(
        bin() / "describe", "while read -r line; do echo \"$line in $(git rev-parse --show-toplevel)\"; done");
    auto const checkout = repository("app");
    git(checkout, { "config", "filter.lines.clean", "describe %f" });
    git(checkout, { "config", "filter.lines.required", "true" });
    testing::EnvironmentVariable const searched { "CDPATH", checkout.native() };
    Path const worktree = home / "work tree";
    git(checkout, { "worktree", "add", "-q", "-b", "new", worktree.native() });
    for (auto const& folder : { checkout, worktree }) {
        write(folder / ".gitattributes", "*.txt filter=lines\n");
        write(folder / "sub/a b.txt", "text\n");
        ASSERT_EQ(errorText(gitRun(forever, folder / "sub", { "add", "-A" })), "");
        EXPECT_EQ(git(folder, { "show", ":sub/a b.txt" }), "text in " + folder.native());
    }
}

TEST_F(GitTest, DoesNotDependOnTheUsersDisplaySettings)
{
    auto const checkout = repository("app");
    commit(checkout, "b", "1\n2\n3\n4\n5\n6\n7\n8\n");
    write(checkout / "b", "1\n2\n3\n4\n5\n6\n7\n8\n9\n");
    write(checkout / "README", "changed\n");
    write(checkout / "sub/ä", "new\n");
    std::vector<std::string> const commands[] = { { "status", "--porcelain" }, { "diff" }, { "diff", "--name-only" },
        { "diff", "--stat" }, { "ls-files", "--others" }, { "log", "-1", "--format=%s" } };
    auto const outputs = [&] {
        std::string all;
        for (auto const& command : commands)
            all += gitRun(forever, checkout, command).value_or("failed") + "\n";
        return all;
    };
    auto const before = outputs();
    EXPECT_THAT(before, AllOf(HasSubstr("?? sub/"), HasSubstr("--- a/b"), HasSubstr("sub/ä")));
    write(home / "order", "b\n");
    for (std::string const& setting :
        std::vector<std::string> { "color.ui=always", "color.diff=always", "color.status=always", "core.quotePath=true",
            "core.pager=false", "diff.noprefix=true", "diff.mnemonicPrefix=true", "diff.context=0",
            "diff.external=false", "diff.relative=true", "diff.renames=copies", "log.showSignature=true",
            "status.short=true", "status.branch=true", "status.showUntrackedFiles=no", "status.relativePaths=false",
            "diff.orderFile=" + (home / "order").native() }) {
        auto const name = setting.substr(0, setting.find('='));
        git(checkout, { "config", name, setting.substr(name.size() + 1) });
        EXPECT_EQ(outputs(), before) << setting;
    }
}

TEST_F(GitTest, ReportsWhatGitSaidWhenItFails)
{
    auto const checkout = repository("app");
    auto const failed = gitRun(forever, checkout, { "rev-parse", "--verify", "nowhere" });
    EXPECT_EQ(errorText(failed), "exit status 128");
    EXPECT_EQ(gitMessage(failed.error()), "fatal: Needed a single revision");
    auto const stream = gitStream(forever, checkout, { "rev-parse", "--verify", "nowhere" }, [](auto) {});
    EXPECT_EQ(gitMessage(stream.error()), "fatal: Needed a single revision");
    EXPECT_EQ(withGitMessage(failed.error()).text(), "exit status 128 (fatal: Needed a single revision)");
}

TEST_F(GitTest, HidesAddressesAndPathsInDiagnostics)
{
    EXPECT_EQ(sanitizeCodeAgentGitDiagnostic("fatal: unable to access 'HTTPS://ada:pa55@git.example/app/': /home/ada"),
        "fatal: unable to access '[repository URL]': local path");
}

TEST_F(GitTest, ReadsTheCurrentBranch)
{
    auto const checkout = repository("app");
    git(checkout, { "tag", "main" });
    EXPECT_EQ(gitCurrentBranch(forever, checkout).value(), "main");
    git(checkout, { "checkout", "-q", "--detach" });
    EXPECT_EQ(errorText(gitCurrentBranch(forever, checkout)), "detached HEAD; check out a branch first");
    EXPECT_THAT(errorText(gitCurrentBranch(forever, home.path())),
        AllOf(StartsWith("exit status 128 ("), HasSubstr("not a git repository")));
}

TEST_F(GitTest, DoesNotTakeADamagedWorktreeForAPartOfTheHomeFolder)
{
    repository(""); // the home folder itself, as people do for their settings
    Path const worktree = home / "data/worktrees/run-1";
    std::filesystem::create_directories(worktree);
    EXPECT_TRUE(gitRun(forever, worktree, { "status" }));
    testing::EnvironmentVariable const restore("GIT_CEILING_DIRECTORIES", "");
    ASSERT_TRUE(limitGitSearch(home / "data"));
    EXPECT_FALSE(gitRun(forever, worktree, { "status" }));
    EXPECT_TRUE(gitRun(forever, home / "bin", { "status" })) << "other folders are not affected";
}

TEST_F(GitTest, ExcludesOnlyWhatIsNotYetExcluded)
{
    auto const checkout = repository("app");
    write(checkout / ".git/info/exclude", "*.log\n  /run.json \n");
    ASSERT_TRUE(excludeFromGit(forever, checkout, { "/run.json", "run.json" }));
    EXPECT_EQ(readFile(checkout / ".git/info/exclude").value(), "*.log\n  /run.json \n\nrun.json\n");
    ASSERT_TRUE(includeInGit(forever, checkout, "run.json"));
    EXPECT_EQ(readFile(checkout / ".git/info/exclude").value(), "*.log\n  /run.json \n");

    write(checkout / ".git/info/exclude", "*.log\n/run.json\nbuild\n");
    ASSERT_TRUE(includeInGit(forever, checkout, "/run.json"));
    EXPECT_EQ(readFile(checkout / ".git/info/exclude").value(), "*.log\n/run.json\nbuild\n") << "the user's own";
}

TEST_F(GitTest, ComparesFoldersByWhatTheyAre)
{
    auto const checkout = repository("App");
    std::filesystem::create_symlink(checkout, home / "link");
    for (auto const& same : { checkout / "", home / "app", home / "bin/../App", home / "link" })
        EXPECT_TRUE(sameWorkspacePath(checkout, same)) << same;
    EXPECT_FALSE(sameWorkspacePath(checkout, home / "App2"));
    EXPECT_FALSE(sameWorkspacePath("", ""));

    EXPECT_TRUE(validateWorkspace(checkout));
    EXPECT_EQ(errorText(validateWorkspace(home / "none")), "workspace not found: " + (home / "none").native());
    EXPECT_EQ(errorText(validateWorkspace(home / "gitconfig")),
        "workspace is not a directory: " + (home / "gitconfig").native());
}

TEST(RemoteUrl, NamesRepositoriesWithoutTheirCredentials)
{
    struct {
        char const* url;
        char const* slug;
        char const* hostPath;
        char const* lastSegment;
        char const* shown;
    } const cases[] = {
        { "https://host/Team/My.Repo.git", "host-team-my-repo", "host/team/my.repo", "My.Repo",
            "https://host/Team/My.Repo.git" },
        { "git@host:Owner/Repo.git", "host-owner-repo", "host/owner/repo", "Repo", "git@host:Owner/Repo.git" },
        { "https://ada:p@ss@host/owner/repo/", "host-owner-repo", "host/owner/repo", "repo",
            "https://host/owner/repo/" },
        { "https://t0ken@host/owner/repo", "host-owner-repo", "host/owner/repo", "repo", "https://host/owner/repo" },
        { "ssh://git@host/x", "host-x", "host/x", "x", "ssh://git@host/x" },
        { "ssh://git:pa55@host:22/x", "host-22-x", "host/22/x", "x", "ssh://host:22/x" },
        { "https://host/@scope/repo", "host-scope-repo", "host/@scope/repo", "repo", "https://host/@scope/repo" },
        { "https://...", "repo", "...", "...", "https://..." },
    };
    for (auto const& [url, slug, hostPath, lastSegment, shown] : cases) {
        EXPECT_EQ(repoSlug(url), slug);
        EXPECT_EQ(gitRemoteHostPath(url), hostPath);
        EXPECT_EQ(repoLastSegment(url), lastSegment);
        EXPECT_EQ(withoutCredentials(url), shown);
        EXPECT_TRUE(isCloneableGitURL(url)) << url;
    }
    EXPECT_EQ(repoSlug("https://host/" + std::string(74, 'a') + "...b.git").size(), 79) << "no hyphen at the cut";
    auto const longest = "https://host/" + std::string(487, 'a');
    EXPECT_TRUE(isCloneableGitURL(longest));
    for (auto const& url : { longest + "a", std::string(), std::string("https://"), std::string("https://host/x "),
             std::string("file:///x"), std::string("--upload-pack=x"), std::string("https://host/$(x)") })
        EXPECT_FALSE(isCloneableGitURL(url)) << url;
}

TEST_F(GitTest, ListsBranchesByTheirLatestCommit)
{
    auto const source = repository("source");
    auto const commitAt = [&](std::string const& branch, int second) {
        testing::EnvironmentVariable const date("GIT_COMMITTER_DATE", fmt::format("{} +0000", 4'000'000'000 + second));
        git(source, { "checkout", "-q", "-B", branch, "main" });
        commit(source, branch + ".txt");
    };
    commitAt("old", 1);
    commitAt("new", 3);
    commitAt("both", 4);
    git(source, { "checkout", "-q", "main" });
    publish(source, "app");
    auto const checkout = home / "checkout";
    git(home.path(), { "clone", "-q", "https://git.example/app", checkout.native() });
    git(checkout, { "branch", "-q", "--no-track", "both", "origin/old" });

    auto const remote = listRemoteBranches(forever, checkout).value();
    EXPECT_THAT(remote.names, ElementsAre("both", "new", "old", "main"));
    EXPECT_EQ(remote.defaultBranch, "main");
    EXPECT_THAT(listWorkspaceBranches(forever, checkout).value(), ElementsAre("new", "both", "old", "main"))
        << "\"both\" has the time of the local branch";
    git(checkout, { "remote", "set-head", "origin", "--delete" });
    EXPECT_EQ(listRemoteBranches(forever, checkout)->defaultBranch, "");
}

TEST_F(GitTest, FindsThePreparedWorkspaceByItsOrigin)
{
    testing::EnvironmentVariable const root("CODE_AGENT_WORKSPACES_ROOT", " " + (home / "prepared").native());
    git(repository("prepared/repo"), { "remote", "add", "origin", "https://host/other/repo" });
    auto const wanted = repository("prepared/zz");
    git(wanted, { "remote", "add", "origin", "git@host:Owner/repo.git" });
    EXPECT_EQ(findPreparedWorkspace(forever, "https://host/owner/repo"), wanted);
    EXPECT_EQ(findPreparedWorkspace(forever, "https://host/owner/none"), Path());

    auto const commit = git(wanted, { "rev-parse", "HEAD" });
    auto const tree = git(wanted, { "rev-parse", "HEAD^{tree}" });
    EXPECT_EQ(resolvePreparedWorkspaceBase(forever, wanted, "main", " " + commit + "\n").value(), commit);
    EXPECT_THAT(errorText(resolvePreparedWorkspaceBase(forever, wanted, "main", tree)),
        StartsWith("prepared workspace commit " + tree + " is unavailable: "));
    EXPECT_EQ(errorText(resolvePreparedWorkspaceBase(forever, wanted, "main", " ")),
        "the prepared workspace sync did not provide an expected base commit");
}

} // namespace
} // namespace zelvik::git
