// Runs coding tools in containers that never see the user's credentials.
#pragma once

#include "sandbox/sandbox_routes.h"
#include "sandbox/sandbox_run.h"

namespace zelvik::sandbox {

// Ties the container engine, the service that runs agents and the HTTP routes into one object.
// Dependencies holds references, so what they refer to must outlive the Sandbox; the routes and
// the runs share its one Engine.
struct Dependencies {
    ModelServices models;
    std::string installId;
    generation::AnswerStore& answers;
    runs::Runs& runs;
    Log& log;
    Clock& clock = systemClock();
};

class Sandbox {
public:
    explicit Sandbox(Dependencies with)
        : engine(with.models, std::move(with.installId), with.log, with.clock)
        , runServices_ { with.models.config, engine, with.answers, with.runs, with.clock }
        , routes_(with.models, engine, with.runs)
    {
    }

    void registerRoutes(api::RouteTable& routes) { routes_.registerRoutes(routes); }

    void runSandboxAgent(Context const& context, std::shared_ptr<runs::codeAgentRun> const& run,
        std::shared_ptr<generation::activeGen> const& generation)
    {
        sandbox::runSandboxAgent(context, runServices_, run, generation);
    }

    // Must stay declared before the members below: they are built with it, and members are
    // initialised in the order of declaration.
    Engine engine;

private:
    SandboxRunServices const runServices_;
    SandboxRoutes routes_;
};

} // namespace zelvik::sandbox
