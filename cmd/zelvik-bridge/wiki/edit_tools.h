// The propose_edit tool: proposes a change to the open document for the user to approve. Nothing is stored or applied
// here.
#pragma once

#include "mcp/tool.h"

namespace zelvik::wiki {

class EditTools final : public mcp::ToolGroup {
public:
    std::vector<mcp::toolDefinition> definitions(Context const&) override;
    std::optional<Result<mcp::mcpResult>> call(
        Context const&, std::string const& name, json::Object const& arguments) override;
};

} // namespace zelvik::wiki
