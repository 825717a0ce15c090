// Keeps what a run's coding tool has changed, and why it has failed.
#pragma once

#include "runs/run.h"

namespace zelvik::runs {

// Commits everything in the run's folder, and records the changes since the base. Passes a summary for the user to
// `emit`. Before that it ends what the tool has left running there, except in the user's own checkout. Call it whenever
// the tool has ended, whatever the reason: nothing interrupts it. Does nothing for a run without a folder. Fails also
// if all is committed, but the tool had left the base or a protected branch checked out.
Result<> saveRunWork(codeAgentRun&, std::function<void(std::string_view)> const& emit);

// Fails if commitWorktree() has found the tool on a branch that it must not change.
Result<> checkBranchLeft(std::string const& forbiddenBranch);

// Records which cause the tool or model has named for its failure, if any: in the reason, or in the last line of its
// output. What it has printed before can be about anything.
void recordFailureCause(codeAgentRun&, std::string_view reason, std::string_view output);

// Whether the run's folder holds nothing that would be lost with it. False if git can't tell.
bool isCommitted(RunRecord const&);

} // namespace zelvik::runs
