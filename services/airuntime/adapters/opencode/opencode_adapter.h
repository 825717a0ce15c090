// Runs turns on OpenCode, through its server: each turn is one prompt to an OpenCode session.
#pragma once

#include "services/airuntime/adapters/opencode/server_lifecycle.h"
#include "services/airuntime/adapters/opencode/session.h"

namespace zelvik::airuntime::opencode {

struct MCPSetup {
    MCPServer Server; // without a name, the turn has no server
    std::function<void()> CleanUp;
};

using MCPResolver = std::function<Result<MCPSetup>(Context const&, airuntimeprotocol::ExecutionRequest const&)>;

struct Config {
    std::string ID;
    std::string Label;
    std::string RunnerID;
    std::string Location;  // "desktop" or "cloud"
    std::string Directory; // the working folder of requests that name none
    std::shared_ptr<ServerLifecycle> Server;
    AttachmentResolver Attachments; // optional; without it, requests may have no attachments
    MCPResolver MCP;                // optional
};

// Turns run as tasks of `tasks` and may outlive the adapter; they are cancelled with the tasks' context.
Result<std::shared_ptr<airuntimeprotocol::Adapter>> New(Config, Tasks& tasks, Clock const&);

} // namespace zelvik::airuntime::opencode
