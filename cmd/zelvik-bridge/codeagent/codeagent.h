// Runs coding tools on the user's local git projects, and sets the tools up.
#pragma once

#include "codeagent/permission_routes.h"
#include "codeagent/run_routes.h"
#include "codeagent/setup_routes.h"
#include "codeagent/tools_route.h"
#include "generation/generation.h"
#include "permission/permission.h"

namespace zelvik::codeagent {

struct Dependencies {
    ConfigStore const& config;
    std::string runtimeProfile; // "desktop" or "hosted"
    Keypair const* sealKey;     // null if the device has none
    launch::ToolLauncher& launcher;
    agentcli::ToolSessions& sessions;
    generation::Generation& generation;
    runtime::Runtime& runtime;
    permission::permissionBroker& permissions;
    runs::Runs& runs;
    OpenCodeEngine openCode;
    SetupRoutes::Listeners listeners;
    Tasks& tasks;
    Log& log;
    Log& diagnostics;
};

class CodeAgent {
public:
    explicit CodeAgent(Dependencies);

    void registerRoutes(api::RouteTable&);

    // Stops every run and waits up to three seconds, so that no tool goes on and no opened credential stays on disk.
    void stop();

    // For autonomous builds, which are runs too: stop() ends those that use these tasks.
    RunStartServices const& runServices() const { return starter_.services(); }

    agentcli::CodexModels codexModels;

private:
    RuntimeMirror const mirror_;
    RuntimeTurns const runtimeTurns_;
    ToolRuns const tools_;
    Cancellation running_ { Context::background() };
    Tasks runTasks_;
    RunStarter const starter_;
    RunRoutes runRoutes_;
    ToolsRoute toolsRoute_;
    SetupRoutes setupRoutes_;
    PermissionRoutes permissionRoutes_;
};

} // namespace zelvik::codeagent
