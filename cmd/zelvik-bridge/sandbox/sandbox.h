// Runs coding tools in containers that never see the user's credentials.
#pragma once

#include "api/route_table.h"
#include "gateway/model_credential_gateway.h"
#include "generation/generation.h"
#include "launch/environment.h"
#include "llmserver/local_models.h"
#include "runs/runs.h"
#include "sandbox/sandbox_session.h"

namespace zelvik::sandbox {

struct Dependencies {
    ConfigStore const& config;
    launch::Environment const& environment; // the engine programs are found in its PATH
    gateway::modelCredentialGateway& modelCredentials;
    llmserver::LocalModels& localModels;
    generation::Generation& generation;
    runs::Runs& runs;
    Log& log;
    Clock& clock = systemClock();
};

class Sandbox {
public:
    explicit Sandbox(Dependencies);
    ~Sandbox();

    void registerRoutes(api::RouteTable&);

    // Starts a container for the run, which has a worktree by now, and pulls the image if it is missing. `emit` gets
    // texts about the progress for the user. Whoever starts a session must stop() it before committing the worktree
    // unless the tool has exited by itself.
    Result<std::unique_ptr<sandboxSession>> startSandboxSession(
        Context const&, runs::codeAgentRun const&, std::function<void(std::string_view text)> const& emit);

    // Carries out a run whose transport is runs::sandboxTransport. Returns when the run is in its final state, its
    // generation has finished and its container is gone. Cancelling the context stops the run.
    void runSandboxAgent(
        Context const&, std::shared_ptr<runs::codeAgentRun> const&, std::shared_ptr<generation::activeGen> const&);

    // At shutdown: stops the runs and every container, and refuses new ones.
    void sandboxShutdownAll();

private:
    struct State;
    std::unique_ptr<State> state_;
};

} // namespace zelvik::sandbox
