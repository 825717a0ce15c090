// The MCP server: one dispatcher for both of its transports, standard streams and POST /mcp/messages.
#pragma once

#include "base/clock.h"
#include "base/log.h"
#include "mcp/catalogue.h"
#include "mcp/prompt_source.h"
#include "mcp/rpc.h"
#include "net/http.h"

#include <functional>

namespace zelvik::mcp {

class MCPServer {
public:
    // Called with every successful tool result before it is sent. Cannot change or fail the call. Optional.
    using ResultListener = std::function<void(std::string const& tool, mcpResult const& result)>;

    MCPServer(std::string version, ToolCatalogue const& tools, PromptSource& prompts, ResultListener onResult);

    // Returns the response, or nothing if the message needs none. Thread-safe.
    std::optional<rpcResponse> dispatch(Context const&, rpcRequest const&) const;

    // Serves lines of standard input one at a time until the input or the context ends. Standard output carries
    // protocol lines only.
    Result<> RunStdio(Context const&, Log& log, int input = 0, int output = 1, Clock& = systemClock()) const;

    // The handler of POST /mcp/messages.
    void handleMCPHTTP(http::Request&, http::Reply&) const;

private:
    rpcResponse handleInitialize(Context const&, rpcRequest const&) const;
    rpcResponse handleToolsList(Context const&, rpcRequest const&) const;
    rpcResponse handleToolsCall(Context const&, rpcRequest const&) const;
    rpcResponse handlePromptsList(rpcRequest const&) const;
    rpcResponse handlePromptsGet(Context const&, rpcRequest const&) const;

    std::string const version_;
    ToolCatalogue const& tools_;
    PromptSource& prompts_;
    ResultListener const onResult_;
};

} // namespace zelvik::mcp
