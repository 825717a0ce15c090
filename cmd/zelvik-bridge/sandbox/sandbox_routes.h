// The /code-agent/sandbox routes, with which a page sets the sandbox up.
#pragma once

#include "api/route_table.h"
#include "containers/preflight.h"
#include "containers/project_clones.h"
#include "runs/runs.h"
#include "sandbox/engine.h"

namespace zelvik::sandbox {

class SandboxRoutes {
public:
    SandboxRoutes(ModelServices models, Engine& engine, runs::Runs& runs);

    void registerRoutes(api::RouteTable&);

private:
    void handleSandboxStatus(http::Request&, http::Reply&);
    void handleSandboxPreflight(http::Request&, http::Reply&);
    void handleSandboxPullImage(http::Request&, http::Reply&);
    void handleSandboxTestRun(http::Request&, http::Reply&);
    void handleSandboxCloneProject(http::Request&, http::Reply&);
    containers::Check credentialCheck(std::string const& cli, std::string const& engineProvider) const;

    ModelServices const models_;
    Engine& engine_;
    runs::Runs& runs_;
    containers::WorkspaceManager clones_;
};

} // namespace zelvik::sandbox
