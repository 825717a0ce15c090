// The tools that the cloud's site and design builders offer for one conversation, passed on to the assistant that works
// for it.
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

    // Asks the cloud anew each time. None when this process serves no builder, or the cloud doesn't answer.
    std::vector<mcp::toolDefinition> definitions(Context const&) override;

    // Within a builder's conversation every call asks for the catalogue first, to know whose tool it is: without one
    // the call fails.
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
