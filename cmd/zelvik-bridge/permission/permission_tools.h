// The MCP tools with which a coding tool asks for permission and asks its user questions. They run in the tool's own
// stdio bridge and wait for the daemon's answer.
#pragma once

#include "core/config_file.h"
#include "mcp/tool.h"
#include "permission/broker.h"

namespace zelvik::permission {

class PermissionTools final : public mcp::ToolGroup {
public:
    explicit PermissionTools(ConfigStore const& config)
        : config_(config)
    {
    }

    std::vector<mcp::toolDefinition> definitions(Context const&) override;
    std::optional<Result<mcp::mcpResult>> call(
        Context const&, std::string const& name, json::Object const& arguments) override;

private:
    mcp::mcpResult toolRequestPermission(Context const&, json::Object const& arguments) const;
    json::Object askQuestions(Context const&, json::Array const& questions) const;
    Result<mcp::mcpResult> toolAskUser(Context const&, json::Object const& arguments) const;

    // Adds the run and the conversation that this process serves. A failure is a denial.
    permissionDecision postInternalPermission(Context const&, json::Object request) const;

    ConfigStore const& config_;
};

} // namespace zelvik::permission
