#include "base/crypto.h"
#include "providers/installed_tool.h"
#include "providers/tool_providers.h"
#include "services/airuntime/adapters/cursor/cursor_adapter.h"
#include "services/airuntime/rpc_process.h"

namespace zelvik::providers {

using namespace airuntimeprotocol;
namespace cursor = airuntime::cursor;
using Tool = std::shared_ptr<InstalledTool>;

namespace {

Result<cursor::ResolvedImage> managedCursorAttachment(
    ToolServices const& services, Context const& context, AttachmentRef const& reference)
{
    if (reference.Kind != "image")
        return fail("Cursor only accepts image attachments");
    auto const file = TRY(services.attachments.load(context, reference));
    return cursor::ResolvedImage { file.mediaType, crypto::base64(file.bytes) };
}

Result<cursor::MCPServers> managedCursorMCP(
    ToolServices const& services, Tool const& tool, Context const&, ExecutionRequest const& request)
{
    auto const server = TRY(services.turnTools.serverFor(request, "cursor", tool->executable().Mode));
    if (!server)
        return cursor::MCPServers();
    return cursor::MCPServers { { { "zelvik", server->command, server->arguments } }, server->cleanUp };
}

Result<std::shared_ptr<Adapter>> build(ToolServices& services, Tool const& tool, ProviderInstance const& base)
{
    auto const command = TRY(tool->command({ "acp" }, services.workspace));
    cursor::Config config {
        .Instance = base,
        .Transport = TRY(airuntime::startManagedRPCProcess(command, services.outputLog("cursor-acp"))),
        .WorkingDirectory = tool->pathFor(services.workspace),
        .ResolveImage = std::bind_front(managedCursorAttachment, std::cref(services)),
        .MCP = std::bind_front(managedCursorMCP, std::cref(services), tool),
        .ClientVersion = "desktop",
        .ResumeVerified = tool->executable().Verified,
    };
    return cursor::New(std::move(config), services.log, services.clock);
}

// Cursor asks before every command and change, so under "auto" the user only sees what the safety floor covers.
permission::permissionRuleset withoutQuestionsUnderAuto(permission::permissionRuleset rules)
{
    auto const unasked = rules.Postures[permission::Posture::outward];
    rules.Postures[permission::Posture::automatic] = unasked;
    return rules;
}

} // namespace

std::shared_ptr<managedProviderAdapter> newManagedCursorProvider(ToolServices& services)
{
    auto const tool = std::make_shared<InstalledTool>(services, "cursor");
    auto const base = services.managedProviderInstance("cursor", "cursor", "Cursor");
    ManagedProvider provider { .base = base,
        .setup = tool,
        .compatibility = { "2026.03.11", "2026.07.09" },
        .build = std::bind_front(build, std::ref(services), tool, base),
        .rules = [rules = services.rules] { return withoutQuestionsUnderAuto(rules()); },
        .workspace = services.workspace };
    return std::make_shared<managedProviderAdapter>(std::move(provider), services.clock, services.log);
}

} // namespace zelvik::providers
