// Deletes the folders in which coding tools have worked.
#pragma once

#include "base/context.h"
#include "platform/files.h"

namespace zelvik::runs {

// Deletes a worktree and what its repository, the source, knows of it; other worktrees are not touched. Commits that
// exist nowhere else are kept on new branches first. If that fails, nothing is deleted. Uncommitted changes are lost.
Result<> deleteWorktree(Path const& source, Path const& folder);

// The same, but only moves the folder to another place on its disk, so that it takes no longer for a large one.
Result<> moveWorktreeAway(Path const& source, Path const& folder, Path const& target);

// Whether git was ended while it created the worktree, for example by a power cut. No tool has worked there yet, and
// the missing files would count as deleted.
bool isUnfinishedWorktree(Path const& source, Path const& folder);

} // namespace zelvik::runs
