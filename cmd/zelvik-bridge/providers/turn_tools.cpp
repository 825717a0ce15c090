/*
 * Turns a request into the command that starts this program as the tool's MCP server. serverFor
 * has the context derived from the request, checked for whether tools are needed, and written to a
 * file. The returned cleanUp function and its copies share ownership of that file, so it stays
 * until one of them is called or the last is gone.
 */
#include "providers/turn_tools.h"

#include "base/text.h"
#include "platform/system.h"
#include "toolcontext/conversation_id.h"
#include "toolcontext/process_context.h"
#include "toolcontext/visual_references.h"

namespace zelvik::providers {

using airuntimeprotocol::ExecutionRequest;
using text::quote;

namespace {

toolcontext::codeAgentChatRequest builderContext(ExecutionRequest const& request)
{
    toolcontext::codeAgentChatRequest context {
        .ConversationID = toolcontext::managedBuilderConversationID(request),
        .Feature = request.ResourceType,
        .SiteID = request.ArtifactRequest ? request.ArtifactRequest->SiteID : 0,
        .VisualReferenceFileIDs = toolcontext::managedVisualReferenceFileIDs(request),
    };
    auto const resource = toolcontext::parseLocalToolID(request.ResourceRef);
    // The artifact request's site wins over the reference: site 6 with the reference "42" stays 6.
    // A reference such as "home" gives 0, which counts as no resource.
    if (request.ResourceType == "site" && context.SiteID == 0) {
        context.SiteID = resource;
    } else if (request.ResourceType == "design-system") {
        // The context calls this feature "design", and needsTools compares with that name.
        context.Feature = "design";
        context.DesignSystemID = resource;
    } else if (request.ResourceType == "video-project") {
        context.VideoProjectID = resource;
    }
    return context;
}

bool needsTools(toolcontext::codeAgentChatRequest const& context, std::string_view toolProfile)
{
    toolProfile = text::trim(toolProfile);
    // A resource counts only with its ID, but a tool profile is enough by itself: a document with
    // the profile "chat:document" gets tools, with " none " it does not.
    return (context.Feature == "site" && context.SiteID != 0)
        || (context.Feature == "design" && context.DesignSystemID != 0)
        || (context.Feature == "video-project" && context.VideoProjectID != 0)
        || (!toolProfile.empty() && toolProfile != "none");
}

} // namespace

// Is deleted by the first release(), or with the last function that could call it.
class TurnTools::ContextFile {
public:
    ContextFile(TemporaryPath file, std::string turn, Log& diagnostics)
        : path(file.path())
        , file_(std::move(file))
        , turn_(std::move(turn))
        , diagnostics_(diagnostics)
    {
    }
    ~ContextFile() { release(); }

    void release()
    {
        // cleanUp and the destructor both come here, possibly from different threads. The file is
        // deleted and the release logged just once.
        std::call_once(released_, [this] {
            file_.reset();
            diagnostics_("{} result=\"released\"", turn_);
        });
    }

    // Declared before file_, so it is copied before the constructor moves the file away. It stays
    // readable after the release.
    Path const path;

private:
    std::optional<TemporaryPath> file_;
    std::string const turn_;
    Log& diagnostics_;
    std::once_flag released_;
};

Result<std::shared_ptr<TurnTools::ContextFile>> TurnTools::prepareManagedMCPContext(
    ExecutionRequest const& request, std::string_view tool) const
{
    auto const context = builderContext(request);
    auto const turn = fmt::format("runtime_mcp_context provider={} segment={} feature={}", quote(tool),
        quote(request.SegmentID), quote(context.Feature));
    if (!needsTools(context, request.ToolProfileID)) {
        diagnostics_("{} site_id={} design_system_id={} video_project_id={} conversation_present={} result=\"skipped\"",
            turn, context.SiteID, context.DesignSystemID, context.VideoProjectID, !context.ConversationID.empty());
        return nullptr;
    }

    // Turns of the same conversation get the same nonce, so a later turn does not invalidate an
    // earlier one's.
    auto const nonce = nonces_.managedBuilderToolNonce(context.ConversationID);
    auto written = toolcontext::writeMCPProcessContext(
        workspace_, toolcontext::newMCPProcessContext(context.ConversationID, context, nonce));
    diagnostics_("{} result={}", turn, quote(written ? "ready" : "failed"));
    if (!written)
        return fail(written.error());
    return std::make_shared<ContextFile>(*std::move(written), turn, diagnostics_);
}

Result<std::optional<TurnTools::Server>> TurnTools::serverFor(
    ExecutionRequest const& request, std::string_view tool, launch::cliLaunchMode const& mode) const
{
    auto const bridge = TRY(executablePath());
    auto const context = TRY(prepareManagedMCPContext(request, tool));
    // Null means that the turn needs no tools, which is not an error.
    if (!context)
        return std::nullopt;
    // A tool inside WSL starts the bridge by its WSL path. The file's path is for the bridge, so it stays as it is.
    return Server {
        .command = launch::cliExecutablePath(mode, bridge.string()),
        .arguments = { "--mode", "stdio", "--mcp-context", context->path.string() },
        .cleanUp = [context] { context->release(); },
    };
}

} // namespace zelvik::providers
