// The tools with which an assistant asks for a Word document, a spreadsheet or a presentation. They write no file: they
// check what is asked for and answer with a record, which the conversation's viewers turn into one.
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

    // Hands the record of a finished call to the daemon, when this process serves a conversation. Takes three seconds
    // at most and never fails the call.
    void maybeSurfaceGeneratedArtifact(std::string const& tool, mcp::mcpResult const& result) const;

private:
    void postInternalGeneratedArtifact(std::string const& conversationId, json::Value const& artifact) const;

    ConfigStore const& config_;
};

} // namespace zelvik::artifacts
