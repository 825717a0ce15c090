// All tools of the bridge, with the orders in which they are listed and looked up.
#pragma once

#include "mcp/tool.h"

#include <vector>

namespace zelvik::mcp {

// The tool groups of the features. A group that this bridge doesn't have is null.
struct ToolGroups {
    ToolGroup* wiki = nullptr;       // search, read and list
    ToolGroup* permission = nullptr; // request_permission, ask_user
    ToolGroup* office = nullptr;
    ToolGroup* synced = nullptr;  // defined and run by the cloud
    ToolGroup* builder = nullptr; // the cloud's, for the conversation that this process serves
    ToolGroup* video = nullptr;
    ToolGroup* write = nullptr;
    ToolGroup* skills = nullptr; // load_skill
    ToolGroup* web = nullptr;
    ToolGroup* edit = nullptr; // propose_edit
};

class ToolCatalogue {
public:
    explicit ToolCatalogue(ToolGroups const&);

    // The result of "tools/list".
    std::vector<toolDefinition> definitions(Context const&) const;

    // Runs a tool for an MCP client.
    Result<mcpResult> call(Context const&, std::string const& name, json::Object const& arguments) const;

    // Runs a tool for the local chat, which has neither the skill nor the builder tools.
    Result<mcpResult> invokeTool(Context const&, std::string const& name, json::Object const& arguments) const;

    // The local chat's tools in chat-completion form.
    json::Array openAIToolSchemas(Context const&) const;

private:
    using Order = std::vector<ToolGroup*>;

    Order listed_;
    Order called_;
    Order invoked_;
    Order chatListed_;
};

} // namespace zelvik::mcp
