// The tools request_permission and ask_user, through which a coding agent reaches the daemon's broker.
#pragma once

#include "core/config_file.h"
#include "mcp/tool.h"

namespace zelvik::permission {

// Both wait without a limit for the user.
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
    Result<mcp::mcpResult> toolAskUser(Context const&, json::Object const& arguments) const;

    ConfigStore const& config_;
};

} // namespace zelvik::permission
