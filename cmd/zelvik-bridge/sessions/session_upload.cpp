#include "sessions/session_upload.h"

#include "base/text.h"
#include "cloud/cloud_client.h"
#include "lib/airuntimeprotocol/redaction.h"

namespace zelvik::sessions {

using airuntimeprotocol::EventEnvelope;
using runtime::localAIRuntimeSegment;
using text::quote;

namespace {

constexpr std::size_t maxResponseSize = 1 << 20;

cloud::CloudAccount trimmedAccount(Config config)
{
    config.api_base = std::string(text::trim(config.api_base));
    config.access_token = std::string(text::trim(config.access_token));
    return cloud::CloudAccount(config);
}

// The cloud is not told where the user keeps files.
std::vector<EventEnvelope> withoutLocalFolders(std::vector<EventEnvelope> events)
{
    auto const hideFolder = [](auto& subject) {
        if (!subject)
            return;
        // Earlier versions stored the path under the other key.
        subject->WorkspaceName = airuntimeprotocol::managedWorkspaceName(
            text::firstNonBlank({ subject->WorkingDirectory, subject->WorkspaceName }));
        subject->WorkingDirectory.clear();
    };
    for (auto& event : events) {
        hideFolder(event.Data.Tool);
        hideFolder(event.Data.Approval);
        if (event.Data.Approval) {
            for (auto& file : event.Data.Approval->Files) // those outside the turn's folder are absolute
                file = Path(file).is_absolute() ? Path(file).filename().native() : file;
        }
    }
    return events;
}

struct Upload {
    Context const& context;
    runtime::Runtime const& runtime;
    Caller const& caller;
    std::string_view sessionId;
    localAIRuntimeSyncOptions const& options;
    Log& diagnostics;

    cloud::CloudAccount account = trimmedAccount(caller.config);
    runtime::StoredSession session {};
    localAIRuntimeCloudSyncResponse response {}; // shared by all pages: a key that one omits keeps its earlier value

    Result<localAIRuntimeCloudSyncResponse> run();
    Result<> sendSegment(localAIRuntimeSegment const&);
    Result<> sendPage(localAIRuntimeSegment const&, std::vector<EventEnvelope> const&);
    json::Object pageBody(localAIRuntimeSegment const&, std::vector<EventEnvelope> const&) const;

    std::unexpected<Error> failed(std::string_view stage, std::unexpected<Error> error, std::string details = {}) const
    {
        diagnostics("runtime_sync result=failed stage={} session={}{}", stage, quote(sessionId), details);
        return error;
    }
};

Result<localAIRuntimeCloudSyncResponse> Upload::run()
{
    auto const start = runtime.clock.steadyNow();
    if (account.base.empty() || account.token.empty())
        return failed("authentication", fail(errSignInRequired));
    auto const loaded = runtime.ledger.LoadSession(caller.scope, sessionId);
    if (!loaded) {
        bool const unknown = loaded.error().is(runtime::errLocalRuntimeNotFound);
        return failed("load", unknown ? fail(errUnknownResource) : fail(loaded.error()));
    }
    session = *loaded;
    auto const segments = runtime.ledger.ListSegments(caller.scope, sessionId);
    if (!segments)
        return failed("load_segments", fail(segments.error()));

    diagnostics("runtime_sync_start session={} feature={} surface={}", quote(sessionId),
        quote(session.admission.Feature), quote(session.admission.Surface));
    for (auto const& segment : *segments)
        TRY(sendSegment(segment));
    diagnostics("runtime_sync_finish result=success session={} last_local_sequence={} elapsed_ms={}", quote(sessionId),
        response.LastLocalSequence, (runtime.clock.steadyNow() - start) / std::chrono::milliseconds(1));
    return response;
}

Result<> Upload::sendSegment(localAIRuntimeSegment const& segment)
{
    for (std::uint64_t after = 0;;) {
        auto const events = runtime.ledger.ListSegmentEvents(
            { caller.scope, std::string(sessionId), segment.ID }, after, runtime::maxEventsPerPage);
        if (!events)
            return failed("list_events", fail(events.error()), " segment=" + quote(segment.ID));
        TRY(sendPage(segment, *events));
        if (std::ssize(*events) < runtime::maxEventsPerPage)
            return {};
        after = events->back().Sequence;
    }
}

Result<> Upload::sendPage(localAIRuntimeSegment const& segment, std::vector<EventEnvelope> const& events)
{
    auto request = account.request("POST", "/ai-runtime/desktop-sync");
    request.headers.set("Content-Type", "application/json");
    request.body = json::encode(pageBody(segment, events));
    request.bodyLimit = maxResponseSize;
    request.truncateAtLimit = true;

    auto const sent = http::send(context, request);
    if (!sent && sent.error().is(Cause::Syntax))
        return failed("request", fail(sent.error()));
    if (!sent)
        return failed("upstream", fail(errUnavailable));

    json::Reader reader(sent->body);
    json::read(reader, response);
    if (sent->status == 200 && reader.finishFirst() && response.SessionID != 0 && response.SegmentID != 0)
        return {};
    return failed("upstream_response", fail(sent->status == 401 ? errSignInRequired : errUpstreamFailed),
        fmt::format(" segment={} status={}", quote(segment.ID), sent->status));
}

json::Object Upload::pageBody(localAIRuntimeSegment const& segment, std::vector<EventEnvelope> const& events) const
{
    auto const& admission = session.admission;
    return {
        { "LocalSessionID", admission.ID },
        { "LocalSegmentID", segment.ID },
        { "LocalSegmentSequence", segment.Sequence },
        { "ClientRequestID", session.ClientRequestID },
        { "LogicalConversationID", admission.LogicalConversationID },
        { "ChatConversationID", options.ChatConversationID ? json::Value(*options.ChatConversationID) : json::Value() },
        { "ResourceType", options.ResourceType },
        { "ResourceRef", options.ResourceRef },
        { "Feature", admission.Feature },
        { "Surface", admission.Surface },
        { "Status", admission.Status },
        { "PermissionPosture", admission.PermissionPosture },
        { "ToolProfile", admission.ToolProfile },
        { "DataPolicy", admission.DataPolicy },
        { "ProviderInstanceID", segment.ProviderInstanceID },
        { "Provider", segment.Provider },
        { "RunnerRef", segment.RunnerRef },
        { "Model", segment.Model },
        { "Events", json::Raw { json::encode(withoutLocalFolders(events)) } },
    };
}

} // namespace

Result<localAIRuntimeCloudSyncResponse> uploadSession(Context const& context, runtime::Runtime const& runtime,
    Caller const& caller, std::string_view sessionId, localAIRuntimeSyncOptions const& options, Log& diagnostics)
{
    return Upload { context, runtime, caller, sessionId, options, diagnostics }.run();
}

} // namespace zelvik::sessions
