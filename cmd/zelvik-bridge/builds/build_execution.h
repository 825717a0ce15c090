// Which tool and model a build request selects for its agent and its planner, and with which keys.
#pragma once

#include "runs/build_request.h"
#include "runs/run.h"

namespace zelvik::builds {

// Copies the request's execution, if there is one, into its other fields. A failure changes nothing.
Result<> applyExecution(runs::codeAgentBuildRequest&);

// The backends that need a key from the request; empty for one that needs none. Call applyExecution() first.
struct BackendRequirements {
    std::optional<runs::SealedBackend> agent;
    std::optional<runs::SealedBackend> planner;
};
BackendRequirements backendRequirementsForBuild(runs::codeAgentBuildRequest const&);

// Sets whom the build asks and tells: the lifecycle profiles of its task, and the callbacks of the cloud.
void setCallbacks(runs::RunParameters&, runs::codeAgentBuildRequest const&);

} // namespace zelvik::builds
