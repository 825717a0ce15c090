// Carries out one run whose coding tool works in a container.
#pragma once

#include "generation/generation.h"
#include "runs/runs.h"
#include "sandbox/engine.h"

namespace zelvik::sandbox {

struct SandboxRunServices {
    ConfigStore const& config;
    Engine& engine;
    generation::AnswerStore& answers;
    runs::Runs& runs;
    Clock& clock;
};

// Returns when the run is in its final state, its generation has finished and its container is gone. Cancelling the
// context stops the run. Whatever the tool had done by then is committed.
void runSandboxAgent(Context const&, SandboxRunServices const&, std::shared_ptr<runs::codeAgentRun> const&,
    std::shared_ptr<generation::activeGen> const&);

} // namespace zelvik::sandbox
