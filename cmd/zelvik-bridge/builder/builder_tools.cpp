#include "builder/builder_tools.h"

#include "api/daemon_client.h"
#include "base/log.h"
#include "base/percent.h"
#include "base/text.h"
#include "builder/cloud_request.h"
#include "core/sanitize.h"

#include <algorithm>

namespace zelvik::builder {

using toolcontext::localBuilderContext;

namespace {

struct Catalogue {
    json::Array Tools;

    static constexpr auto fields = json::fields(json::field("Tools", &Catalogue::Tools));
};

struct Invocation {
    std::string Feature;
    std::uint64_t ConversationID = 0;
    std::uint64_t SiteID = 0;
    std::uint64_t DesignSystemID = 0;
    std::string Name;
    json::Object Arguments;
    std::vector<std::uint64_t> VisualReferenceFileIDs;

    static constexpr auto fields = json::fields(json::field("Feature", &Invocation::Feature),
        json::field("ConversationID", &Invocation::ConversationID), json::field("SiteID", &Invocation::SiteID),
        json::field("DesignSystemID", &Invocation::DesignSystemID), json::field("Name", &Invocation::Name),
        json::field("Arguments", &Invocation::Arguments),
        json::field("VisualReferenceFileIDs", &Invocation::VisualReferenceFileIDs));
};

struct InvocationReply {
    std::optional<json::Object> Result;

    static constexpr auto fields = json::fields(json::field("Result", &InvocationReply::Result));
};

std::string localBuilderCatalogPath(localBuilderContext const& context)
{
    auto path = "/chat/local-tools/catalog?conversationId=" + text::percentEncode(context.ConversationID);
    if (context.DesignSystemID != 0)
        path += fmt::format("&designSystemId={}", context.DesignSystemID);
    path += "&feature=" + text::percentEncode(context.Feature);
    if (context.SiteID != 0)
        path += fmt::format("&siteId={}", context.SiteID);
    return path;
}

std::string describe(localBuilderContext const& context, std::string const& tool)
{
    return fmt::format("conversation={} feature={} site_id={} design_system_id={} tool={}",
        text::quote(context.ConversationID), text::quote(context.Feature), context.SiteID, context.DesignSystemID,
        text::quote(tool));
}

} // namespace

std::vector<mcp::toolDefinition> BuilderTools::definitions(Context const& context)
{
    auto const builder = toolcontext::localBuilderContextFromEnv();
    if (!builder)
        return {};
    return mcp::completeDefinitions(fetchLocalBuilderTools(context, *builder).value_or(json::Array()), diagnostics_);
}

std::optional<Result<mcp::mcpResult>> BuilderTools::call(
    Context const& context, std::string const& name, json::Object const& arguments)
{
    auto const builder = toolcontext::localBuilderContextFromEnv();
    if (!builder)
        return std::nullopt;
    auto const started = SteadyClock::now();
    auto const finish = [&](std::string_view outcome) {
        diagnostics_("builder_tool_finish {} result={} elapsed_ms={}", describe(*builder, name), text::quote(outcome),
            (SteadyClock::now() - started) / std::chrono::milliseconds(1));
    };

    auto const tools = fetchLocalBuilderTools(context, *builder);
    if (tools && std::ranges::none_of(*tools, [&](auto const& tool) { return tool.textAt("name") == name; }))
        return std::nullopt;
    auto const result = tools ? invoke(context, *builder, name, arguments) : fail(tools.error());
    if (!result) {
        finish("error");
        return fail(result.error());
    }
    finish("success");
    maybeSurfaceBuilderResult(*builder, *result);
    return mcp::textResult(json::encode(*result, { .indented = true }));
}

Result<json::Array> BuilderTools::fetchLocalBuilderTools(
    Context const& context, localBuilderContext const& builder) const
{
    auto const response = TRY(localBuilderRequest(context, config_, "GET", localBuilderCatalogPath(builder)));
    if (response.status != 200)
        return fail("local tool catalog failed (HTTP {})", response.status);
    return TRY(json::decodeFirst<Catalogue>(response.body)).Tools;
}

Result<json::Value> BuilderTools::invoke(Context const& context, localBuilderContext const& builder,
    std::string const& name, json::Object const& arguments) const
{
    diagnostics_("builder_tool_start {}", describe(builder, name));
    Invocation const invocation {
        .Feature = builder.Feature,
        .ConversationID = toolcontext::parseLocalToolID(builder.ConversationID),
        .SiteID = builder.SiteID,
        .DesignSystemID = builder.DesignSystemID,
        .Name = name,
        .Arguments = arguments,
        .VisualReferenceFileIDs = builder.VisualReferenceFileIDs,
    };
    auto const response
        = TRY(localBuilderRequest(context, config_, "POST", "/chat/local-tools/invoke", json::encode(invocation)));
    if (response.status != 200)
        return fail(bridgeAPIProblemError("local tool invocation", response));
    auto result = TRY(json::decodeFirst<InvocationReply>(response.body)).Result;
    return result ? json::Value(*std::move(result)) : json::Value();
}

// Posts the tool's event to the daemon. Blocks for at most three seconds; errors are only logged.
void BuilderTools::maybeSurfaceBuilderResult(localBuilderContext const& builder, json::Value const& result) const
{
    auto const event = builderEvent(result);
    auto const port = config_.snapshot().bridge_port;
    auto const line = fmt::format("builder_event_post event={} conversation={}", text::quote(event ? event->Event : ""),
        text::quote(builder.ConversationID));
    if (!event || port <= 0) {
        diagnostics_("{} classified={} context_valid=true bridge_ready={} result=\"skipped\"", line, event.has_value(),
            port > 0);
        return;
    }
    api::Callback const callback { .path = "/internal/builder-event",
        .body = { { "ConversationID", builder.ConversationID }, { "Nonce", builder.Nonce }, { "Event", event->Event },
            { "Data", event->Data } },
        .withInternalSecret = false };
    if (auto const response = api::postToDaemon(Context::background(), config_, callback))
        diagnostics_("{} result=\"complete\" status={}", line, response->status);
    else
        diagnostics_(
            "{} result=\"failed\" error={}", line, text::quote(sanitizeManagedDiagnostic(response.error().text())));
}

} // namespace zelvik::builder
