// Sums up what a run has changed.
#pragma once

#include "runs/run.h"

namespace zelvik::runs {

// Records the committed changes since the base in the run.
void finalizeDiff(Context const&, codeAgentRun&, std::string const& baseBranch);

// The committed changes since the run's base, as a patch; empty while the base is not known.
Result<std::string> committedPatch(Context const&, RunRecord const&);

} // namespace zelvik::runs
