#include "runs/worktree_removal.h"

#include "base/text.h"
#include "git/branches.h"
#include "runs/nested_repositories.h"

namespace zelvik::runs {

using git::gitRun;

namespace {

// Keeps the commits that are only reachable from the worktree: on a detached HEAD, for example after an interrupted
// rebase, and in its submodules.
Result<> keepCommits(
    Context const& context, Path const& source, git::GitFolders const& worktree, std::string const& name)
{
    TRY(keepSubmoduleCommits(context, worktree, name));
    auto const head = gitRun(context, source,
        { "rev-parse", "--verify", "--quiet", fmt::format("worktrees/{}/HEAD", worktree.own.filename().native()) });
    if (!head) // git was killed while it created the worktree, or the branch has no commit yet
        return context.check();
    TRY(git::keepUniqueCommit(context, source, name, text::trim(*head)));
    return {};
}

Result<> removeFromRepository(Path const& source, Path const& folder, std::function<Result<>()> const& removeFolder)
{
    auto const context = Context::background();
    auto const worktree = git::findLinkedWorktree(context, source, folder);
    if (!worktree && !worktree.error().is(git::errNotLinked))
        return fail(worktree.error());
    if (worktree)
        TRY(keepCommits(context, source, *worktree, folder.filename()));
    TRY(removeFolder());
    // Without the folder, this only removes the repository's record of it. Git locks a worktree while it creates it,
    // and can be killed meanwhile; the second "--force" is for that.
    if (worktree)
        (void)gitRun(context, source, { "worktree", "remove", "--force", "--force", folder.native() });
    return {};
}

} // namespace

Result<> deleteWorktree(Path const& source, Path const& folder)
{
    return removeFromRepository(source, folder, [&] { return removeAll(folder); });
}

Result<> moveWorktreeAway(Path const& source, Path const& folder, Path const& target)
{
    return removeFromRepository(source, folder, [&]() -> Result<> {
        namespace fs = std::filesystem;
        std::error_code failure; // a tool can have taken the write permission, without which the folder can't be moved
        fs::permissions(folder, fs::perms::owner_all, fs::perm_options::add | fs::perm_options::nofollow, failure);
        fs::rename(folder, target, failure);
        bool const isMissing = failure == std::errc::no_such_file_or_directory;
        return failure && !isMissing ? fail("{}", failure.message()) : Result<>();
    });
}

bool isUnfinishedWorktree(Path const& source, Path const& folder)
{
    std::error_code failure;
    if (!std::filesystem::exists(std::filesystem::symlink_status(folder, failure)))
        return true; // git was able to remove it
    auto const git = git::findLinkedWorktree(Context::background(), source, folder);
    return git && std::filesystem::exists(git->own / "locked", failure)
        && !std::filesystem::exists(git->own / "index", failure); // written when all files are there
}

} // namespace zelvik::runs
