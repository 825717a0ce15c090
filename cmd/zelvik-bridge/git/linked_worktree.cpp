#include "git/linked_worktree.h"

#include "base/text.h"

namespace zelvik::git {

namespace fs = std::filesystem;

namespace {

// The path's own name is kept: it may be a link that a tool has made.
Path withResolvedParent(Path const& path)
{
    std::error_code failure;
    auto const parent = fs::weakly_canonical(path.parent_path(), failure);
    return failure ? path.lexically_normal() : parent / path.filename();
}

} // namespace

Result<GitFolders> gitFoldersOf(Context const& context, Path const& folder)
{
    auto const output
        = TRY(gitRun(context, folder, { "rev-parse", "--path-format=absolute", "--git-dir", "--git-common-dir" }));
    auto const lines = text::split(output, '\n');
    if (lines.size() < 2)
        return fail("git did not name the repository of {}", folder.native());
    return GitFolders { .own = lines[0], .common = lines[1] };
}

Result<GitFolders> findLinkedWorktree(Context const& context, Path const& repository, Path const& worktree)
{
    std::error_code failure;
    if (!fs::is_directory(repository, failure))
        return fail(errNotLinked);
    auto folders = gitFoldersOf(context, repository);
    if (!folders)
        return folders.error().is(Cause::Other) ? fail(errNotLinked) : folders; // git has run, and found none
    auto const link = withResolvedParent(worktree / ".git");
    for (auto const& entry : fs::directory_iterator(folders->common / "worktrees", failure)) {
        folders->own = entry.path();
        auto const recorded = readFile(folders->own / "gitdir");
        if (recorded && withResolvedParent(folders->own / text::trimRight(*recorded, "\n")) == link)
            return folders;
    }
    return fail(errNotLinked);
}

Result<GitFolders> restoreWorktreeLink(Context const& context, Path const& repository, Path const& worktree)
{
    auto const folders = TRY(findLinkedWorktree(context, repository, worktree));
    auto const link = worktree / ".git";
    auto const expected = fmt::format("gitdir: {}\n", folders.own.native());
    std::error_code failure;
    if (fs::is_regular_file(fs::symlink_status(link, failure)) && readFile(link).value_or("") == expected)
        return folders;
    TRY(removeAll(link));
    TRY(createFile(link, expected, Access::Ordinary));
    return folders;
}

} // namespace zelvik::git
