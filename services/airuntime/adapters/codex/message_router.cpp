#include "services/airuntime/adapters/codex/message_router.h"

#include "base/crypto.h"
#include "base/text.h"
#include "services/airuntime/adapters/codex/event_data.h"

namespace zelvik::airuntime::codex {

using text::quote;

namespace {

// Codes of JSON-RPC.
constexpr int methodNotFound = -32601;
constexpr int invalidParameters = -32602;

// The names of the parameters, without their values.
std::string sortedJSONFields(json::Raw const& params)
{
    std::vector<std::string> names;
    auto const decoded = json::decode(params.text).value_or(json::Value());
    for (auto const& [name, value] : decoded.object() ? *decoded.object() : json::Object())
        names.push_back(name);
    return text::join(names, ",");
}

std::string_view jsonShape(json::Value const& value)
{
    if (value.isNull())
        return "missing";
    return value.text() ? "string" : value.array() ? "array" : value.object() ? "object" : "scalar";
}

std::string shortDigest(std::string_view text)
{
    return text.empty() ? std::string() : crypto::sha256Hex(text).substr(0, 12);
}

} // namespace

MessageRouter::MessageRouter(RPCConnection& connection, Diagnostic diagnostic)
    : connection_(connection)
    , diagnostic_(std::move(diagnostic))
{
}

Result<std::shared_ptr<Session>> MessageRouter::find(std::string_view segmentId) const
{
    auto session = sessions_.find(segmentId);
    if (!session)
        return fail("Codex execution segment is not active");
    return session;
}

void MessageRouter::remove(std::shared_ptr<Session> const& session)
{
    sessions_.remove(session->segmentId(), *session);
    session->close();
}

void MessageRouter::receive(RPCMessage const& message)
{
    auto const decoded = json::decode<Subject>(message.Params.text);
    if (!decoded && message.ID.empty())
        return;
    auto const subject = decoded.value_or(Subject());
    for (auto const& session : sessions()) {
        if (session->hold(message, subject))
            return;
    }
    deliver(message, subject);
}

void MessageRouter::bindTurn(Session& session, std::string const& turnId)
{
    for (auto held = session.bindTurn(turnId); !held.empty(); held = session.bindTurn(turnId)) {
        for (auto const& message : held)
            deliver(message, json::decode<Subject>(message.Params.text).value_or(Subject()));
    }
}

std::shared_ptr<Session> MessageRouter::findOwner(Subject const& subject) const
{
    return sessions_.findIf([&](Session const& session) { return session.owns(subject); });
}

void MessageRouter::deliver(RPCMessage const& message, Subject const& subject)
{
    if (!message.ID.empty())
        return deliverRequest(message, subject);
    auto const session = findOwner(subject);
    logRoute(session ? "accepted" : "dropped", message, subject);
    if (!session)
        return;
    session->handleNotification(message, subject);
    if (session->isOver())
        session->cancel();
}

void MessageRouter::deliverRequest(RPCMessage const& message, Subject const& subject)
{
    auto const action = approvalAction(message.Method);
    if (action.empty() && !isQuestion(message.Method))
        return connection_.refuse(message.ID, methodNotFound, "Unsupported server request");
    auto const request = json::decode<ServerRequest>(message.Params.text);
    if (!request)
        return connection_.refuse(message.ID, invalidParameters, "Invalid request parameters");
    auto const session = findOwner(subject);
    if (!session) {
        log("codex_server_request_route result=dropped method={} thread={} turn={} fields={}", quote(message.Method),
            quote(threadIdOf(subject)), quote(subject.turnId), quote(sortedJSONFields(message.Params)));
        return connection_.refuse(message.ID, invalidParameters, "No active session");
    }
    if (action.empty())
        return session->addQuestion(message, *request);
    log("codex_approval_request method={} request={} fields={} command_shape={} reason_present={} cwd_present={} "
        "permissions_present={} session_available={}",
        quote(message.Method), quote(requestIDOf(*request, message.ID)), quote(sortedJSONFields(message.Params)),
        quote(jsonShape(request->command)), !text::isBlank(request->reason), !text::isBlank(request->cwd),
        request->permissions.has_value(), approvalSupportsSession(*request));
    session->addApproval(action, threadIdOf(subject), message, *request);
}

void MessageRouter::logRoute(std::string_view result, RPCMessage const& message, Subject const& subject) const
{
    if (!diagnostic_)
        return;
    auto const item = json::decode<Item>(subject.item.text).value_or(Item());
    log("codex_rpc_route result={} method={} thread={} turn={} item={} item_id={} delta_chars={} delta_hash={} "
        "item_text_chars={} item_text_hash={}",
        result, quote(message.Method), quote(subject.threadId), quote(turnIdOf(subject)), quote(item.type),
        quote(text::firstNonBlank({ subject.itemId, item.id })), subject.delta.size(),
        quote(shortDigest(subject.delta)), item.text.size(), quote(shortDigest(item.text)));
}

} // namespace zelvik::airuntime::codex
