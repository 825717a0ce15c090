// Sums up what a run has changed.
#pragma once

#include "runs/worktrees.h"

namespace zelvik::runs {

// Records the committed changes since the base in the run, and passes a summary for the user to `emit`. Fails if the
// coding tool has left the worktree on a branch that no run may work on.
Result<> finalizeDiff(Context const&, Worktrees&, codeAgentRun&, std::string const& baseBranch,
    std::function<void(std::string_view)> const& emit);

// The committed changes since the run's base, as a patch; empty while the base is not known.
Result<std::string> committedPatch(Context const&, RunRecord const&);

} // namespace zelvik::runs
