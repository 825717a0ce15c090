// The container engine, as all sandboxes of this process share it.
#pragma once

#include "base/clock.h"
#include "containers/shutdown_registry.h"
#include "runs/run.h"
#include "sandbox/model_access.h"
#include "sandbox/sandbox_session.h"

#include <shared_mutex>

namespace zelvik::sandbox {

using Emit = std::function<void(std::string_view text)>;

class Engine {
public:
    Engine(ModelServices models, std::string installId, Log& log, Clock const& clock);

    // Starts a container for the run, which has a worktree by now, and pulls the image if it is missing. `emit` gets
    // texts about the progress for the user.
    Result<std::unique_ptr<sandboxSession>> startSandboxSession(
        Context const&, runs::codeAgentRun const&, Emit const& emit);

    // Removes the containers of a bridge that was killed. Only the first call does anything; later ones wait for it.
    void removeLeftContainers();

    // At most 8 seconds old.
    containers::Info sandboxDetectCached(Context const&);

    // Stops every container and refuses new ones.
    void sandboxShutdownAll();
    Context const& untilShutdown() const { return running_.context(); }

    containers::Client client;

private:
    ModelServices const models_;
    std::string const installId_;
    Log& log_;
    Clock const& clock_;
    containers::ShutdownRegistry registry_;
    Cancellation running_ { Context::background() };
    std::once_flag leftContainersRemoved_;
    std::shared_mutex starting_; // shared by those who start a container, so that the shutdown can wait for them

    std::mutex sandboxInfoMu_; // guards the fields below; held while the engine is asked
    containers::Info sandboxInfo_;
    std::optional<SteadyTime> sandboxInfoAt_;
};

} // namespace zelvik::sandbox
