// Brings a coding tool's proposals for the open document to the page that shows it. The tool's stdio bridge posts a
// proposal to the daemon, which adds it to the conversation's event stream.
#pragma once

#include "api/route_table.h"
#include "core/config_file.h"
#include "generation/registry.h"
#include "mcp/tool.h"

namespace zelvik::agentchat {

// Posts the proposal in a finished tool call to the daemon, if this process serves a conversation. Times out after
// three seconds; errors are ignored.
void maybeSurfaceEditProposal(ConfigStore const&, std::string const& tool, mcp::mcpResult const& result);

class EditProposalRoute {
public:
    explicit EditProposalRoute(generation::genRegistry& generations)
        : generations_(generations)
    {
    }

    void registerRoutes(api::RouteTable&);

private:
    void handleInternalEditProposal(http::Request&, http::Reply&);
    bool recordEditProposal(std::string_view conversationID, json::Raw proposal);

    generation::genRegistry& generations_;
};

} // namespace zelvik::agentchat
