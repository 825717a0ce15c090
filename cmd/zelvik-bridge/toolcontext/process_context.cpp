/*
 * Carries a conversation's tool settings and the internal secret from the daemon to a bridge
 * process through a private file. The daemon builds a context and writes it; the bridge reads it,
 * checks it, deletes it and sets its environment from it. Both sides refuse a context without a
 * secret.
 */
#include "toolcontext/process_context.h"

#include "api/internal_secret.h"
#include "base/crypto.h"
#include "platform/system.h"

namespace zelvik::toolcontext {

namespace {

// Checked when reading; exactly 16384 bytes still pass.
constexpr std::size_t maxContextBytes = 16384;

}

// IDs become decimal text, so an unset one is "0", not empty.
mcpProcessContext newMCPProcessContext(
    std::string conversationId, codeAgentChatRequest const& request, ToolNonce const& nonce)
{
    return {
        .conversation_id = std::move(conversationId),
        .feature = request.Feature,
        .site_id = std::to_string(request.SiteID),
        .design_system_id = std::to_string(request.DesignSystemID),
        .video_project_id = std::to_string(request.VideoProjectID),
        .tool_nonce = nonce.text,
        .visual_reference_file_ids = request.VisualReferenceFileIDs,
        .internal_secret = api::internalLoopbackSecret(),
    };
}

Result<TemporaryPath> writeMCPProcessContext(Path const& workspace, mcpProcessContext const& context)
{
    if (context.internal_secret.empty())
        return fail("MCP process context requires an internal secret");
    auto content = json::encode(context) + "\n";
    // Declared after `content` and so destroyed before it, on failure too, while the string still
    // exists.
    crypto::ScopedWipe const wipe(content);
    for (;;) {
        auto const random = TRY(crypto::randomBytes(sizeof(std::uint64_t)));
        std::uint64_t number = 0;
        random.copy(reinterpret_cast<char*>(&number), sizeof number);
        auto const path
            = (workspace.empty() ? temporaryFolder() : workspace) / fmt::format("{}{}.json", contextFilePrefix, number);
        auto created = TemporaryPath::createFile(path, content);
        // Only a name that is already taken leads to another try with a new number; other errors
        // go to the caller.
        if (created || !created.error().is(Cause::AlreadyExists))
            return created;
    }
}

Result<> applyMCPProcessContext(Path const& file)
{
    if (file.empty())
        return {};
    std::error_code error;
    // Resolved once, so that reading and deleting use the same absolute path.
    auto const path = std::filesystem::absolute(file, error);
    if (error)
        return fail("{}: {}", file.string(), error.message());
    auto content = TRY(readFile(path));
    crypto::ScopedWipe const wipe(content);
    if (content.size() > maxContextBytes)
        return fail("MCP process context is too large");
    auto const context = TRY(json::decode<mcpProcessContext>(content));
    if (context.internal_secret.empty())
        return fail("MCP process context is missing the internal secret");
    // Deleted after all checks, so a rejected file stays, and before the first variable is set, so
    // a failed deletion leaves the environment unchanged.
    TRY(removeAll(path));

    // Set every variable, so that no value is inherited from the parent's conversation.
    TRY(setEnvironment("ZELVIK_CONVERSATION_ID", context.conversation_id));
    TRY(setEnvironment("ZELVIK_TOOL_FEATURE", context.feature));
    TRY(setEnvironment("ZELVIK_TOOL_SITE_ID", context.site_id));
    TRY(setEnvironment("ZELVIK_TOOL_DESIGN_SYSTEM_ID", context.design_system_id));
    TRY(setEnvironment("ZELVIK_TOOL_VIDEO_PROJECT_ID", context.video_project_id));
    TRY(setEnvironment("ZELVIK_TOOL_NONCE", context.tool_nonce));
    // The list becomes one value, such as "1,2".
    TRY(setEnvironment("ZELVIK_TOOL_VISUAL_REFERENCE_FILE_IDS", encodeLocalToolIDs(context.visual_reference_file_ids)));
    TRY(setEnvironment("ZELVIK_INTERNAL_SECRET", context.internal_secret));
    return {};
}

} // namespace zelvik::toolcontext
