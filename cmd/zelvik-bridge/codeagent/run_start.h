// Checks a run request and starts the run.
#pragma once

#include "codeagent/run_checks.h"
#include "codeagent/run_request.h"
#include "codeagent/run_task.h"
#include "device/device.h"

namespace zelvik::codeagent {

// Carries out a run in the container sandbox, like runCodeAgent().
using SandboxAgent = std::function<void(
    Context const&, std::shared_ptr<runs::codeAgentRun> const&, std::shared_ptr<generation::activeGen> const&)>;

struct RunStartServices {
    ConfigStore const& config;
    Keypair const* sealKey; // null if the device has none
    launch::ToolLauncher& launcher;
    generation::genRegistry& generations;
    RuntimeMirror const& mirror;
    RunTaskServices task;
    SandboxAgent sandbox; // null if this bridge has no sandbox
    Tasks& tasks;
    Log& log;
};

// Carries out a registered run in the background. `work` must return soon after `stop` is cancelled, which also happens
// at shutdown. If the bridge is stopping already, finishes the generation and fails with the response's status.
Result<> startRunTask(Tasks&, std::string const& runID, std::shared_ptr<Cancellation> const& stop,
    std::shared_ptr<generation::activeGen> const&, std::function<void()> const& work);

class RunStarter {
public:
    explicit RunStarter(RunStartServices services)
        : services_(std::move(services))
    {
    }

    RunStartServices const& services() const { return services_; }

    // Returns the run as it was registered; its task goes on in the background. An error has Cause::HttpStatus and the
    // status of the response as its code; nothing of the run is left then.
    Result<runs::RunRecord> start(Context const&, codeAgentRunRequest) const;

private:
    Result<> checkRequest(codeAgentRunRequest&) const;
    Result<> checkSandbox(codeAgentRunRequest const&) const;

    RunStartServices const services_;
};

} // namespace zelvik::codeagent
