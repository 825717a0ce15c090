#include "speech/transcribe_routes.h"

#include "api/origins.h"
#include "base/text.h"
#include "speech/transcribe_sockets.h"

namespace zelvik::speech {
namespace {

using http::Reply;
using http::Request;
using Session = std::shared_ptr<transcribeSession>;

constexpr std::string_view sessionActionsPath = "/transcribe/session/";
constexpr std::size_t bodyLimit = 1 << 20;

struct CreateRequest {
    std::vector<std::string> Channels;
    std::string Model;
    std::string Continues; // the id of the session that this one goes on from

    static constexpr auto fields = json::fields(json::field("Channels", &CreateRequest::Channels),
        json::field("Model", &CreateRequest::Model), json::field("Continues", &CreateRequest::Continues));
};

struct StopRequest {
    std::string Pin;

    static constexpr auto fields = json::fields(json::field("Pin", &StopRequest::Pin));
};

int statusOf(Error const& error)
{
    static constexpr std::pair<ErrorKind const*, int> statuses[] = {
        { &errInvalidSessionRequest, 400 },
        { &errPinMismatch, 403 },
        { &errSessionNotFound, 404 },
        { &errModelNotInstalled, 404 },
        { &errSessionActive, 409 },
        { &errServerStart, 502 },
        { &llmserver::errShuttingDown, 503 },
    };
    for (auto const& [kind, status] : statuses) {
        if (error.is(*kind))
            return status;
    }
    return 500;
}

// ---- Creating a session

void refuseCreate(Request& request, Reply& reply)
{
    if (http::requireMethod(request, reply, "POST"))
        http::writeError(reply, 403, "origin not allowed");
}

void handleTranscribeSessionCreate(LiveTranscription& live, Request& request, Reply& reply)
{
    if (!http::requireMethod(request, reply, "POST"))
        return;
    auto const body = within("invalid JSON", http::readJSON<CreateRequest>(request, bodyLimit));
    if (!body)
        return http::writeError(reply, 400, body.error().text());
    auto const session = live.createSession(request.context, body->Channels, body->Model, body->Continues);
    if (!session)
        return http::writeError(reply, statusOf(session.error()), session.error().text());
    http::writeJSON(reply, 200, json::Object { { "SessionID", (*session)->id() }, { "Pin", (*session)->pin() } });
}

// ---- Routes that require the pin. An authorize function returns the session, or null after writing the refusal.

// Leaves the body readable, as both the guard and the handler need it.
std::string pinOfStopRequest(Request& request)
{
    auto const body = request.body(bodyLimit).value_or("");
    request.setBody(body);
    auto const pin = json::decodeRequest<StopRequest>(body).value_or(StopRequest()).Pin;
    return pin.empty() ? request.queryValue("pin") : pin;
}

Session authorizeStop(LiveTranscription const& live, Request& request, Reply& reply)
{
    auto action = std::string_view(request.path).substr(sessionActionsPath.size());
    if (action.ends_with('/'))
        action.remove_suffix(1);
    auto const parts = text::split(action, '/');
    if (parts.size() != 2 || parts[1] != "stop") {
        http::writeError(reply, 404, "not found");
        return nullptr;
    }
    if (!http::requireMethod(request, reply, "POST"))
        return nullptr;
    auto const session = live.transcribeSessionFor(parts[0], pinOfStopRequest(request));
    if (!session)
        http::writeError(reply, statusOf(session.error()), session.error().text());
    return session.value_or(nullptr);
}

Session authorizeSocket(
    LiveTranscription const& live, bool (*originAllowed)(std::string_view), Request& request, Reply& reply)
{
    if (!http::requireMethod(request, reply, "GET"))
        return nullptr;
    if (!originAllowed(request.headers.get("Origin"))) {
        http::writePlainError(reply, 403, "origin not allowed");
        return nullptr;
    }
    auto const session = live.transcribeSessionFor(request.queryValue("session"), request.queryValue("pin"));
    if (!session)
        http::writePlainError(reply, statusOf(session.error()), session.error().text());
    return session.value_or(nullptr);
}

void handleStop(transcribeSession& session, Request&, Reply& reply)
{
    session.endIngest();
    http::writeJSON(reply, 200, json::Object { { "ok", true } });
}

// The handler looks the session up again, because it may have finished since the guard ran.
api::Route pinRoute(std::string_view path, std::function<Session(Request&, Reply&)> const& authorize,
    std::function<void(transcribeSession&, Request&, Reply&)> handle)
{
    auto guard = [authorize](Request& request, Reply& reply) { return authorize(request, reply) != nullptr; };
    auto handler = [authorize, handle = std::move(handle)](Request& request, Reply& reply) {
        if (auto const session = authorize(request, reply))
            handle(*session, request, reply);
    };
    return { std::string(path), api::Guard::credential(guard), api::Profile::Desktop, handler };
}

} // namespace

void registerTranscribeRoutes(api::RouteTable& routes, LiveTranscription& live, Log& log)
{
    using std::bind_front, std::ref;
    routes.add({ "/transcribe/session", api::Guard::listedOrigin(refuseCreate), api::Profile::Desktop,
        bind_front(handleTranscribeSessionCreate, ref(live)) });
    routes.add(pinRoute(sessionActionsPath, bind_front(authorizeStop, ref(live)), handleStop));
    routes.add(pinRoute("/transcribe/ingest", bind_front(authorizeSocket, ref(live), api::terminalOriginAllowed),
        bind_front(handleTranscribeIngest, ref(log))));
    routes.add(pinRoute("/transcribe/events", bind_front(authorizeSocket, ref(live), api::permissionOriginAllowed),
        handleTranscribeEvents));
}

} // namespace zelvik::speech
