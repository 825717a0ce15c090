// propose_edit: an assistant's change to the document that the user is looking at. The user decides about it; nothing
// is stored or applied here.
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
