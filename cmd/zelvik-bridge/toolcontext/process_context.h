// The one-time file that tells a stdio bridge which conversation it serves. The tool that starts the bridge can only
// pass it a command line, so the daemon writes this file and the bridge reads and deletes it.
#pragma once

#include "base/json.h"
#include "platform/temporary_path.h"
#include "toolcontext/tool_context.h"

#include <functional>

namespace zelvik::toolcontext {

struct mcpProcessContext {
    std::string conversation_id;
    std::string feature;
    std::string site_id;
    std::string design_system_id;
    std::string video_project_id;
    std::string tool_nonce;
    std::vector<std::uint64_t> visual_reference_file_ids;
    std::string internal_secret;

    static constexpr auto fields = json::fields(json::optional("conversation_id", &mcpProcessContext::conversation_id),
        json::optional("feature", &mcpProcessContext::feature), json::optional("site_id", &mcpProcessContext::site_id),
        json::optional("design_system_id", &mcpProcessContext::design_system_id),
        json::optional("video_project_id", &mcpProcessContext::video_project_id),
        json::optional("tool_nonce", &mcpProcessContext::tool_nonce),
        json::optional("visual_reference_file_ids", &mcpProcessContext::visual_reference_file_ids),
        json::field("internal_secret", &mcpProcessContext::internal_secret));
};

mcpProcessContext newMCPProcessContext(std::string conversationId, codeAgentChatRequest const&, ToolNonce const&);

// For Codex's setting "tool_output_token_limit". It leaves out the middle of longer results, by default also of a
// document with a few pages. The output of commands has a limit of its own.
inline constexpr int codexToolOutputTokens = 50'000;

inline constexpr std::string_view contextFilePrefix = ".zelvik-mcp-context-";

// Writes the file to the workspace, or to the system's temporary folder if `workspace` is empty.
Result<TemporaryPath> writeMCPProcessContext(Path const& workspace, mcpProcessContext const&);

// Copies the file's values to this process's environment and deletes the file. Call it before starting any thread. An
// empty path does nothing.
Result<> applyMCPProcessContext(Path const&);

} // namespace zelvik::toolcontext
