// Carries out one autonomous build, from preparing its worktree to its final state.
#pragma once

#include "builds/build.h"

namespace zelvik::builds {

// Returns when the run is in its final state and its generation has finished. The context is the build's own:
// cancelling it stops the build, and its deadline is the build's time limit.
void runAutonomousBuild(Context const&, BuildServices const&, std::shared_ptr<runs::codeAgentRun> const&,
    runs::codeAgentBuildRequest, std::shared_ptr<generation::activeGen> const&);

} // namespace zelvik::builds
