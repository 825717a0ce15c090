// Where the repository of a folder is, and the connection between a linked worktree and its repository.
#pragma once

#include "git/git.h"

namespace zelvik::git {

struct GitFolders {
    Path own;    // a worktree's own part of the repository: its HEAD, its index, its submodules
    Path common; // the repository's ".git" folder; the same for the main checkout
};

// As git finds them.
Result<GitFolders> gitFoldersOf(Context const&, Path const& folder);

inline constexpr ErrorKind errNotLinked { "the folder is not a worktree of the repository" };

// As the repository knows it, whatever the worktree's ".git" file says. The worktree's folder need not exist. Fails
// with errNotLinked if the repository doesn't exist or doesn't know the worktree.
Result<GitFolders> findLinkedWorktree(Context const&, Path const& repository, Path const& worktree);

// Makes the worktree's ".git" what git wrote there. A coding tool can change it, and git would then follow it to
// another repository, or to settings that run programs. Call this before git runs in a folder where a tool has worked.
Result<GitFolders> restoreWorktreeLink(Context const&, Path const& repository, Path const& worktree);

} // namespace zelvik::git
