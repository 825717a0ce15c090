// Deletes the folders in which coding tools have worked.
#pragma once

#include "base/context.h"
#include "platform/files.h"
#include "runs/registry.h"

namespace zelvik::runs {

// Deletes a worktree and what its repository, the source, knows of it; other worktrees are not touched. Commits that
// exist nowhere else are kept on new branches first. If that fails, nothing is deleted. Uncommitted changes are lost.
Result<> deleteWorktree(Path const& source, Path const& folder);

// The same, but only moves the folder to another place on its disk, so that it takes no longer for a large one.
Result<> moveWorktreeAway(Path const& source, Path const& folder, Path const& target);

// Deletes the runs' worktrees that were being created when the bridge and git were killed, for example by a power cut.
// Git would refuse their branches for good. They have no record yet, so no tool has worked there. `known` has all other
// runs, also those that begin meanwhile.
void deleteUnfinishedWorktrees(Path const& worktrees, codeAgentRegistry const& known);

} // namespace zelvik::runs
