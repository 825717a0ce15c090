// Tools that the cloud defines and runs. The sync stores their definitions, and calls are forwarded to the cloud.
#pragma once

#include "core/cache_schema.h"
#include "core/config_file.h"
#include "mcp/tool.h"

namespace zelvik::wiki {

class SyncedTools final : public mcp::ToolGroup {
public:
    SyncedTools(ConfigStore const& config, DB& cache, Log& log)
        : config_(config)
        , cache_(cache)
        , log_(log)
    {
    }

    std::vector<mcp::toolDefinition> definitions(Context const& context) override
    {
        return mcp::completeDefinitions(syncedCLITools(context), log_);
    }
    std::optional<Result<mcp::mcpResult>> call(
        Context const&, std::string const& name, json::Object const& arguments) override;

private:
    std::vector<mcp::toolDefinition> syncedCLITools(Context const&) const;
    bool isSyncedCLITool(Context const&, std::string_view name) const;
    Result<mcp::mcpResult> proxyCloudTool(Context const&, std::string const& name, json::Object const& arguments) const;

    ConfigStore const& config_;
    DB& cache_;
    Log& log_;
};

// Parses a catalogue: a JSON array of tool definitions.
Result<std::vector<mcp::toolDefinition>> parseToolCatalog(std::string_view text);

} // namespace zelvik::wiki
