// Tools that the cloud defines and runs. The sync stores their definitions; the bridge knows nothing of what they do.
#pragma once

#include "core/cache_schema.h"
#include "core/config_file.h"
#include "mcp/tool.h"

namespace zelvik::wiki {

class SyncedTools final : public mcp::ToolGroup {
public:
    SyncedTools(ConfigStore const& config, DB& cache)
        : config_(config)
        , cache_(cache)
    {
    }

    std::vector<mcp::toolDefinition> definitions(Context const& context) override { return syncedCLITools(context); }
    std::optional<Result<mcp::mcpResult>> call(
        Context const&, std::string const& name, json::Object const& arguments) override;

private:
    std::vector<mcp::toolDefinition> syncedCLITools(Context const&) const;
    bool isSyncedCLITool(Context const&, std::string_view name) const;
    Result<mcp::mcpResult> proxyCloudTool(Context const&, std::string const& name, json::Object const& arguments) const;

    ConfigStore const& config_;
    DB& cache_;
};

// The definitions in a catalogue's text: a list of objects.
Result<std::vector<mcp::toolDefinition>> parseToolCatalog(std::string_view text);

} // namespace zelvik::wiki
