// Sums up what a run has changed.
#pragma once

#include "runs/run.h"

namespace zelvik::runs {

// Records the committed changes since the base in the run, and passes a summary for the user to `emit`.
void finalizeDiff(
    Context const&, codeAgentRun&, std::string const& baseBranch, std::function<void(std::string_view)> const& emit);

// The committed changes since the run's base, as a patch; empty while the base is not known.
Result<std::string> committedPatch(Context const&, RunRecord const&);

} // namespace zelvik::runs
