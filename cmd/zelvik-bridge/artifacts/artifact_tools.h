// The tools that create a Word document, a spreadsheet or a presentation. They only validate the request and return a
// record, from which the conversation's client generates the file.
#pragma once

#include "core/config_file.h"
#include "mcp/tool.h"

namespace zelvik::artifacts {

class ArtifactTools final : public mcp::ToolGroup {
public:
    explicit ArtifactTools(ConfigStore const& config)
        : config_(config)
    {
    }

    std::vector<mcp::toolDefinition> definitions(Context const&) override;
    std::optional<Result<mcp::mcpResult>> call(
        Context const&, std::string const& name, json::Object const& arguments) override;

    // Posts the record of a finished call to the daemon, if this process serves a conversation. Times out after three
    // seconds; errors are ignored.
    void maybeSurfaceGeneratedArtifact(std::string const& tool, mcp::mcpResult const& result) const;

private:
    void postInternalGeneratedArtifact(std::string const& conversationId, json::Value const& artifact) const;

    ConfigStore const& config_;
};

} // namespace zelvik::artifacts
