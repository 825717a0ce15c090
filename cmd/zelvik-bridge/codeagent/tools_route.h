// GET /code-agent/clis: which coding tools, models and sandboxes this computer has.
#pragma once

#include "agentcli/codex_models.h"
#include "api/route_table.h"

namespace zelvik::codeagent {

struct SandboxState {
    bool available = false; // a container engine runs
    std::string engine;
    std::string version;
    std::string error;
    bool hasImage = false;
};

class ToolsRoute {
public:
    // `sandbox` may be null.
    ToolsRoute(launch::ToolLauncher& launcher, agentcli::CodexModels& codexModels,
        std::function<SandboxState(Context const&)> sandbox)
        : launcher_(launcher)
        , codexModels_(codexModels)
        , sandbox_(std::move(sandbox))
    {
    }

    void registerRoutes(api::RouteTable&);

private:
    void handleCodeAgentClis(http::Request&, http::Reply&);

    launch::ToolLauncher& launcher_;
    agentcli::CodexModels& codexModels_;
    std::function<SandboxState(Context const&)> const sandbox_;
};

} // namespace zelvik::codeagent
