#include "sessions/session_routes.h"

#include "base/number.h"
#include "base/text.h"
#include "sessions/office_records.h"
#include "sessions/runtime_http.h"
#include "sessions/session_upload.h"

#include <algorithm>

namespace zelvik::sessions {

using text::quote;

namespace {

constexpr std::string_view sessionPrefix = "/ai-runtime/session/";

// For coding tools that have to start before they can name their models. A slower one is listed as it was.
constexpr Duration refreshTimeout = std::chrono::seconds(20);

// What is before the first slash, and what is after it.
std::pair<std::string_view, std::string_view> cutAtSlash(std::string_view path)
{
    auto const slash = std::min(path.find('/'), path.size());
    return { path.substr(0, slash), path.substr(std::min(slash + 1, path.size())) };
}

class StreamingListener final : public TurnListener {
public:
    explicit StreamingListener(http::Reply& reply)
        : reply_(reply)
    {
    }

    void onBegin() override { prepareLocalAIRuntimeSSE(reply_); }
    void onEvent(airuntimeprotocol::EventEnvelope const& event) override { writeLocalAIRuntimeSSE(reply_, event); }
    void onDone() override { finishLocalAIRuntimeSSE(reply_); }

private:
    http::Reply& reply_;
};

} // namespace

SessionRoutes::SessionRoutes(
    ConfigStore const& config, TurnEnvironment const& turns, CatalogueRefresh refreshCatalogues)
    : config_(config)
    , turns_(turns)
    , refreshCatalogues_(std::move(refreshCatalogues))
    , diagnostics_(turns.diagnostics)
    , admissions_(turns.runtime, diagnostics_)
    , controls_(turns.runtime, *turns.running, diagnostics_)
{
}

void SessionRoutes::registerRoutes(api::RouteTable& routes)
{
    routes.add({ "/ai-runtime/provider-instance/", runtimeGuard(), api::Profile::Desktop,
        std::bind_front(&SessionRoutes::handleAIRuntimeProviders, this) });
    routes.add({ std::string(sessionPrefix), runtimeGuard(), api::Profile::Desktop,
        std::bind_front(&SessionRoutes::handleAIRuntimeSessions, this) });
}

void SessionRoutes::handleAIRuntimeProviders(http::Request& request, http::Reply& reply)
{
    if (!http::requireMethod(request, reply, "GET"))
        return;
    if (auto const caller = signedInCaller(config_); !caller)
        return writeLocalAIRuntimeError(reply, caller.error());
    if (refreshCatalogues_ && request.queryValue("refresh") == "true")
        refreshCatalogues_(request.context.withTimeout(refreshTimeout));
    writeResult(reply, admissions_.desktopProviders(request.context));
}

void SessionRoutes::handleAIRuntimeSessions(http::Request& request, http::Reply& reply)
{
    static constexpr struct {
        std::string_view name;
        bool takesRequestKey;
        void (SessionRoutes::*handler)(Call const&);
    } operations[] = {
        { "segment", false, &SessionRoutes::handleAIRuntimeSegmentTransition },
        { "turn", false, &SessionRoutes::handleAIRuntimeTurn },
        { "event", false, &SessionRoutes::handleAIRuntimeReplay },
        { "approval", true, &SessionRoutes::handleAIRuntimeResolution },
        { "question", true, &SessionRoutes::handleAIRuntimeResolution },
        { "steer", false, &SessionRoutes::handleAIRuntimeControl },
        { "interrupt", false, &SessionRoutes::handleAIRuntimeControl },
        { "sync", false, &SessionRoutes::handleAIRuntimeCloudSync },
        { "artifact", true, &SessionRoutes::handleAIRuntimeArtifact },
    };

    auto const caller = signedInCaller(config_);
    if (!caller)
        return writeLocalAIRuntimeError(reply, caller.error());
    auto const rest = std::string_view(request.path).substr(sessionPrefix.size());
    if (rest.empty())
        return handleAIRuntimeAdmission({ request, reply, *caller });

    auto const [sessionId, operationAndKey] = cutAtSlash(text::trimRight(rest, "/"));
    auto const [operation, requestKey] = cutAtSlash(operationAndKey); // the key may hold slashes of its own
    for (auto const& [name, takesRequestKey, handler] : operations) {
        if (operation == name && takesRequestKey == !requestKey.empty() && !text::isBlank(sessionId)) {
            return (this->*handler)(
                { request, reply, *caller, std::string(sessionId), std::string(operation), std::string(requestKey) });
        }
    }
    writeLocalAIRuntimeError(reply, 404);
}

void SessionRoutes::handleAIRuntimeAdmission(Call const& call)
{
    if (!http::requireMethod(call.request, call.reply, "POST"))
        return;
    auto const body = decodeLocalAIRuntimeJSON<runtime::localAIRuntimeAdmissionRequest>(call.request);
    if (!body) {
        diagnostics_("runtime_admission result=failed stage=decode");
        return writeLocalAIRuntimeError(call.reply, body.error());
    }
    writeResult(call.reply, admissions_.admit(call.request.context, call.caller, *body));
}

void SessionRoutes::handleAIRuntimeSegmentTransition(Call const& call)
{
    if (!http::requireMethod(call.request, call.reply, "POST"))
        return;
    auto const body = decodeLocalAIRuntimeJSON<runtime::localAIRuntimeSegmentTransitionRequest>(call.request);
    if (!body)
        return writeLocalAIRuntimeError(call.reply, body.error());
    writeResult(call.reply, admissions_.switchSegment(call.request.context, call.caller, call.sessionId, *body));
}

void SessionRoutes::handleAIRuntimeTurn(Call const& call)
{
    if (!http::requireMethod(call.request, call.reply, "POST"))
        return;
    auto const body = decodeLocalAIRuntimeJSON<localAIRuntimeTurnRequest>(call.request);
    if (!body) {
        auto const& headers = call.request.headers;
        diagnostics_("runtime_turn_rejected session={} stage=\"decode\" content_type={} content_length={} error={}",
            quote(call.sessionId), quote(headers.get("Content-Type")),
            text::toNumber<std::int64_t>(headers.get("Content-Length")).value_or(-1), loggable(body.error()));
        return writeLocalAIRuntimeError(call.reply, body.error());
    }
    StreamingListener listener(call.reply);
    if (auto const ran = runTurn(call.request.context, turns_, call.caller, call.sessionId, *body, listener); !ran)
        writeLocalAIRuntimeError(call.reply, ran.error());
}

void SessionRoutes::handleAIRuntimeReplay(Call const& call)
{
    if (!http::requireMethod(call.request, call.reply, "GET"))
        return;
    auto const events = turns_.runtime.ledger.ListEvents(call.caller.scope, call.sessionId,
        text::toNumber<std::uint64_t>(call.request.queryValue("after")).value_or(0),
        text::toNumber<std::int64_t>(call.request.queryValue("limit")).value_or(0));
    if (!events || !call.request.headers.get("Accept").contains("text/event-stream"))
        return writeResult(call.reply, events);

    prepareLocalAIRuntimeSSE(call.reply);
    for (auto const& event : *events)
        writeLocalAIRuntimeSSE(call.reply, event);
    finishLocalAIRuntimeSSE(call.reply);
}

void SessionRoutes::handleAIRuntimeResolution(Call const& call)
{
    InteractionID const id { call.sessionId, call.operation, call.requestKey };
    diagnostics_("runtime_resolution_start {}", logFields(id));
    if (!http::requireMethod(call.request, call.reply, "POST"))
        return;
    diagnostics_("runtime_resolution_stage {} stage=\"decode\"", logFields(id));
    auto const body = decodeLocalAIRuntimeJSON<runtime::localAIRuntimeResolution>(call.request);
    auto const resolved = body ? controls_.resolve(call.request.context, call.caller, id, *body) : fail(body.error());
    if (!resolved)
        return writeLocalAIRuntimeError(call.reply, resolved.error());
    http::writeJSON(call.reply, 200, json::Object { { "RequestKey", call.requestKey }, { "Status", "resolved" } });
}

void SessionRoutes::handleAIRuntimeControl(Call const& call)
{
    diagnostics_("runtime_control_start session={} operation={}", quote(call.sessionId), quote(call.operation));
    if (!http::requireMethod(call.request, call.reply, "POST"))
        return;
    auto const body = decodeLocalAIRuntimeJSON<ControlRequest>(call.request);
    auto const done = body ? controls_.control(call.request.context, call.caller, call.sessionId, call.operation, *body)
                           : fail(body.error());
    if (!done)
        return writeLocalAIRuntimeError(call.reply, done.error());
    http::writeJSON(call.reply, 200, json::Object { { "ok", true } });
}

void SessionRoutes::handleAIRuntimeCloudSync(Call const& call)
{
    if (!http::requireMethod(call.request, call.reply, "POST"))
        return;
    auto const body = decodeLocalAIRuntimeJSON<localAIRuntimeSyncOptions>(call.request);
    if (!body)
        return writeLocalAIRuntimeError(call.reply, body.error());
    writeResult(call.reply,
        uploadSession(call.request.context, turns_.runtime, call.caller, call.sessionId, *body, diagnostics_));
}

void SessionRoutes::handleAIRuntimeArtifact(Call const& call)
{
    if (!http::requireMethod(call.request, call.reply, "GET"))
        return;
    auto const record = readOfficeRecord(call.caller, turns_.runtime, call.sessionId, call.requestKey);
    if (!record)
        return writeLocalAIRuntimeError(call.reply, record.error());
    http::writeJSON(call.reply, 200, json::Raw { *record });
}

} // namespace zelvik::sessions
