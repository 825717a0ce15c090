// Gives a turn on a coding tool Zelvik's own tools: the tool starts this program as an MCP server on standard streams,
// and a one-time file tells that server which conversation it works for.
#pragma once

#include "base/log.h"
#include "builder/builder_events.h"
#include "launch/tool_launcher.h"
#include "lib/airuntimeprotocol/execution_request.h"
#include "platform/files.h"

namespace zelvik::providers {

class TurnTools {
public:
    // How to start the server, as the tool sees it.
    struct Server {
        std::string command;
        std::vector<std::string> arguments;
        std::function<void()> cleanUp; // deletes the context file; call it when the turn has ended
    };

    // The context files go to the workspace, which must not be a repository: they hold the internal secret.
    TurnTools(builder::ToolNonces& nonces, Path workspace, Log& diagnostics)
        : nonces_(nonces)
        , workspace_(std::move(workspace))
        , diagnostics_(diagnostics)
    {
    }

    // Nothing for a turn that neither works on a builder's resource nor names a tool profile.
    Result<std::optional<Server>> serverFor(
        airuntimeprotocol::ExecutionRequest const&, std::string_view tool, launch::cliLaunchMode const&) const;

private:
    class ContextFile;

    Result<std::shared_ptr<ContextFile>> prepareManagedMCPContext(
        airuntimeprotocol::ExecutionRequest const&, std::string_view tool) const;

    builder::ToolNonces& nonces_;
    Path const workspace_;
    Log& diagnostics_;
};

} // namespace zelvik::providers
