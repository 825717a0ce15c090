#include "runs/worktrees.h"

#include "base/crypto.h"
#include "base/text.h"
#include "git/workspace.h"
#include "lib/codebranch/codebranch.h"
#include "runs/dependency_links.h"
#include "runs/local_checkout.h"

#include <future>

namespace zelvik::runs {

using git::gitRun;

namespace {

// Deletes a branch that an earlier run has left.
Result<> removeBranch(Context const& context, Path const& source, std::string const& branch)
{
    auto const name = fmt::format("refs/heads/{}", branch);
    auto const found = gitRun(context, source, { "rev-parse", "--verify", "--quiet", name });
    if (!found)
        return context.check();
    std::string const tip(text::trim(*found));

    // The user may have chosen the name of a branch with commits of their own.
    auto const holders = TRY(gitRun(context, source, { "for-each-ref", "--format=%(refname)", "--contains", tip }));
    bool const isOnlyHolder = text::trim(holders) == name;
    auto const kept = fmt::format("{}-{}", branch, tip.substr(0, 8));
    if (isOnlyHolder)
        TRY(within("keep the commits of " + branch, gitRun(context, source, { "branch", "--no-track", kept, tip })));
    // Fails if the branch is checked out somewhere; then the new worktree is refused as well.
    auto const deleted = gitRun(context, source, { "branch", "-D", branch });
    if (!deleted && isOnlyHolder && git::hasBranch(Context::background(), source, branch))
        (void)gitRun(Context::background(), source, { "branch", "-D", kept });
    return context.check();
}

Error worktreeError(Error const& error)
{
    return git::withGitMessage(error).within("git worktree add");
}

// Whether git has checked out all files. If it was killed before, the missing files would count as deleted.
bool isCompleteWorktree(Context const& context, Path const& folder)
{
    std::error_code failure;
    if (!std::filesystem::exists(std::filesystem::symlink_status(folder / ".git", failure)))
        return false;
    auto const index = gitRun(context, folder, { "rev-parse", "--git-path", "index" });
    return !index || std::filesystem::exists(folder / text::trim(*index), failure);
}

// Returns a conversation's worktree to its branch after the coding tool has left another one checked out.
Result<> restoreThreadBranch(
    Context const& context, Path const& folder, std::string const& wanted, std::string const& current)
{
    auto const status
        = TRY(within("could not inspect the thread worktree", gitRun(context, folder, { "status", "--porcelain" })));
    if (!text::isBlank(status))
        return fail("the thread worktree is on branch {} rather than {} and has uncommitted changes; commit or discard "
                    "them in {} to continue",
            text::quote(current), text::quote(wanted), folder.native());
    if (auto const changed = gitRun(context, folder, { "checkout", wanted, "--" }); !changed)
        return fail("could not return the thread worktree to {}: {}", text::quote(wanted),
            git::withGitMessage(changed.error()).text());
    return {};
}

Result<> addThreadWorktree(Context const& context, Path const& source, Path const& folder, std::string const& branch,
    std::string const& baseBranch)
{
    (void)deleteWorktree(source, folder);
    std::vector<std::string> command { "worktree", "add", folder.native() };
    if (git::hasBranch(context, source, branch))
        command.push_back(branch);
    else
        command.insert(command.end(), { "-b", branch, TRY(resolveStartPoint(context, source, baseBranch)) });
    if (auto const added = gitRun(context, source, std::move(command)); !added) {
        (void)deleteWorktree(source, folder);
        return fail(worktreeError(added.error()));
    }
    return {};
}

} // namespace

Path threadWorkspaceDir(Path const& worktrees, Path const& source, std::string_view threadKey, std::uint64_t tenantID)
{
    std::error_code failure;
    auto checkout = std::filesystem::absolute(source, failure);
    if (failure)
        checkout = source;
    // With backslashes on every system, so that the names of existing folders stay valid.
    auto const cleaned = checkout.lexically_normal();
    auto const key = text::replaceAll(text::toLowerUnicode(text::trimRight(cleaned.native(), "/")), "/", "\\");
    auto const digest = crypto::sha256Hex(std::to_string(tenantID) + '\0' + key);
    return worktrees / fmt::format("thread-{}-{}", threadKey, digest.substr(0, 8));
}

Result<Path> Worktrees::setupWorktree(Context const& context, Path const& source, std::string const& branch,
    std::string const& baseBranch, std::string const& runID)
{
    for (auto const& name : { branch, baseBranch }) {
        if (git::isUnsafeName(name))
            return fail("branch name {} is not valid", text::quote(name));
    }
    TRY(within("create worktrees dir", makeFolder(store_.worktreesFolder(), Access::Ordinary)));
    Path const folder = store_.worktreesFolder() / runID;
    std::error_code failure;
    if (std::filesystem::exists(std::filesystem::symlink_status(folder, failure)))
        (void)deleteWorktree(source, folder);

    // Git searches the source checkout while it creates the worktree.
    auto ignoredPaths = std::async(std::launch::async, [&] { return ignoredDepPaths(context, source); });
    auto const add = [&](std::string const& base) {
        return gitRun(context, source, { "worktree", "add", folder.native(), "-b", branch, base });
    };
    auto added = add(baseBranch);
    if (!added) {
        // Git refuses a branch or a worktree that an earlier run has left, and a base that exists only on origin. These
        // are rare, and looking for them first would delay every run.
        (void)deleteWorktree(source, folder);
        TRY(context.check());
        TRY(removeBranch(context, source, branch));
        added = add(git::resolveBase(context, source, baseBranch));
    }
    if (!added) {
        (void)deleteWorktree(source, folder);
        return fail(worktreeError(added.error()));
    }
    linkIgnoredDeps(context, source, folder, ignoredPaths.get());
    return folder;
}

Result<Path> Worktrees::setupThreadWorkspace(Context const& context, Path const& source, std::string_view location,
    std::string const& branch, std::string const& baseBranch, std::string_view threadKey)
{
    if (location == RunLocation::checkout)
        return setupLocalCheckout(context, source, branch, baseBranch);
    TRY(validThreadBranch(context, branch));
    TRY(within("create worktrees dir", makeFolder(store_.worktreesFolder(), Access::Ordinary)));
    auto const folder = threadWorkspaceDir(store_.worktreesFolder(), source, threadKey, config_.snapshot().tenant_id);
    if (isCompleteWorktree(context, folder)) {
        auto const current
            = TRY(within("could not verify the thread worktree branch", git::gitCurrentBranch(context, folder)));
        if (current != branch)
            TRY(restoreThreadBranch(context, folder, branch, current));
    } else {
        TRY(addThreadWorktree(context, source, folder, branch, baseBranch));
    }
    linkIgnoredDeps(context, source, folder, ignoredDepPaths(context, source));
    return folder;
}

Result<> Worktrees::reconcileRunWorktreeBranch(Context const& context, codeAgentRun& run, std::string_view baseBranch)
{
    auto const record = run.record();
    auto const current = TRY(
        within("could not verify the code-agent worktree branch", git::gitCurrentBranch(context, record.runDir())));
    if (current == record.Branch)
        return {};
    if (current == baseBranch || codebranch::isProtectedBranch(current))
        return fail("the code agent changed its isolated worktree to protected branch {}", text::quote(current));
    auto const setBranch
        = [&](std::string const& branch) { run.change([&](RunRecord& changed) { changed.Branch = branch; }); };
    setBranch(current);
    auto const saved = store_.persistRunManifest(run);
    if (!saved)
        setBranch(record.Branch);
    return within("persist reconciled code-agent branch", saved);
}

} // namespace zelvik::runs
