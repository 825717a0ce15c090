// Claude Code as an AI provider. Each turn runs as a session of the Claude helper.
#pragma once

#include "base/tasks.h"
#include "lib/airuntimeprotocol/adapter.h"
#include "services/airuntime/adapters/claude/transport.h"

namespace zelvik::airuntime::claude {

using AttachmentResolver
    = std::function<Result<ResolvedAttachment>(Context const&, airuntimeprotocol::AttachmentRef const&)>;

// The MCP servers of one turn. `cleanUp` is optional and runs once the turn has ended or could not start.
struct TurnServers {
    NativeMCPServers servers;
    std::function<void()> cleanUp;
};
using MCPResolver = std::function<Result<TurnServers>(Context const&, airuntimeprotocol::ExecutionRequest const&)>;

// For a request that names a working directory.
using ProjectResolver = std::function<ProjectSession(airuntimeprotocol::ExecutionRequest const&)>;

struct Config {
    std::string ID;
    std::string Label;
    std::string RunnerID;
    std::string Location; // "desktop" or "cloud"
    std::shared_ptr<claude::Transport> Transport;
    std::string WorkingDirectory;   // for requests that name none
    AttachmentResolver Attachments; // optional
    MCPResolver MCP;                // optional
    ProjectResolver Project;        // optional
};

// Turns run as tasks of `tasks`. They may outlive their caller's use of the adapter, and end with the tasks' context.
Result<std::shared_ptr<airuntimeprotocol::Adapter>> New(Config, Tasks& tasks, Clock const&);

} // namespace zelvik::airuntime::claude
