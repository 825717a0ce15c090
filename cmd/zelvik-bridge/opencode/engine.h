// Carries out the tasks of code-agent runs on OpenCode: each on a server of its own, which works in the run's folder
// and ends with the task.
#pragma once

#include "launch/environment.h"
#include "opencode/event_pump.h"
#include "opencode/model_backend.h"

namespace zelvik::generation {
class genRegistry;
}

namespace zelvik::opencode {

class Engine {
public:
    struct Services {
        ConfigStore const& config;
        launch::Environment const& environment;
        llmserver::LocalModels& localModels;
        permission::permissionBroker& permissions;
        generation::genRegistry& generations;
        Log& log;
        Clock& clock = systemClock();
    };
    explicit Engine(Services services)
        : services_(services)
    {
    }

    // Returns when OpenCode has finished the task, or has failed; nothing that it has started is left then. A turn that
    // stalls is tried again. Cancelling the context stops the task.
    Result<> spawnOpenCodeTask(
        Context const&, runs::codeAgentRun const&, std::string const& task, Emit const& emit) const;

private:
    Services const services_;
};

} // namespace zelvik::opencode
