// The tools that create a Word document, a spreadsheet or a presentation. They only validate the request and make a
// record, from which the conversation's page generates the file.
#pragma once

#include "core/config_file.h"
#include "mcp/tool.h"

namespace zelvik::artifacts {

class ArtifactTools final : public mcp::ToolGroup {
public:
    // Who gets the records. A daemon's caller reads them from the result. The caller of a stdio bridge is an assistant,
    // so the bridge sends them to the daemon, for the conversation that it serves.
    enum class Records { ToCaller, ToDaemon };

    ArtifactTools(ConfigStore const& config, Records records)
        : config_(config)
        , records_(records)
    {
    }

    std::vector<mcp::toolDefinition> definitions(Context const&) override;
    std::optional<Result<mcp::mcpResult>> call(
        Context const&, std::string const& name, json::Object const& arguments) override;

private:
    bool postInternalGeneratedArtifact(Context const&, json::Value const& artifact) const;

    ConfigStore const& config_;
    Records const records_;
};

} // namespace zelvik::artifacts
