// Forwards the tools of the cloud's site and design builders to the assistant of one conversation.
#pragma once

#include "builder/builder_events.h"
#include "core/config_file.h"
#include "mcp/tool.h"

namespace zelvik::builder {

class BuilderTools final : public mcp::ToolGroup {
public:
    BuilderTools(ConfigStore const& config, Log& diagnostics)
        : config_(config)
        , diagnostics_(diagnostics)
    {
    }

    // Fetched from the cloud on every call. Empty if this process serves no builder, or if the request fails.
    std::vector<mcp::toolDefinition> definitions(Context const&) override;

    // In a builder's conversation every call first fetches the catalogue to find out whether the name is a builder
    // tool, and fails if that request fails.
    std::optional<Result<mcp::mcpResult>> call(
        Context const&, std::string const& name, json::Object const& arguments) override;

private:
    Result<json::Array> fetchLocalBuilderTools(Context const&, toolcontext::localBuilderContext const&) const;
    Result<json::Value> invoke(Context const&, toolcontext::localBuilderContext const&, std::string const& name,
        json::Object const& arguments) const;
    void maybeSurfaceBuilderResult(toolcontext::localBuilderContext const&, json::Value const& result) const;

    ConfigStore const& config_;
    Log& diagnostics_;
};

} // namespace zelvik::builder
