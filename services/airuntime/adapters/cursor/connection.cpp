#include "services/airuntime/adapters/cursor/connection.h"

#include "services/airuntime/provider_text.h"

#include <limits>

namespace zelvik::airuntime::cursor {

Error sanitizeError(Error error)
{
    if (error.is(Cause::Cancelled) || error.is(Cause::DeadlineExceeded))
        return error;
    auto text = sanitizeText(error.text(), TextLimit::Bytes);
    return Error(text.empty() ? "Cursor request failed" : std::move(text));
}

Connection::Connection(std::unique_ptr<RPCTransport> transport)
    : transport_(std::move(transport))
{
}

void Connection::readMessages(std::function<void(RPCMessage const&)> const& handle)
{
    while (auto const message = transport_->Messages().pop(Context::background())) {
        handle(*message);
        std::lock_guard lock(mutex_);
        ++handled_;
        changed_.notify_all();
    }
    std::lock_guard lock(mutex_);
    ended_ = true;
    changed_.notify_all();
}

Result<json::Raw> Connection::call(Context const& context, std::string_view method, json::Value params)
{
    TRY(context.check());
    auto reply = transport_->Call(context, method, std::move(params));
    if (reply) {
        TRY(waitUntilHandled(context, reply->MessagesBefore));
        return std::move(reply->Result);
    }
    auto const& error = reply.error();
    if (auto const* refusal = error.detail<RPCReply>())
        TRY(waitUntilHandled(context, refusal->MessagesBefore));
    else if (error.is(errRPCEnded))
        TRY(waitUntilHandled(context, std::numeric_limits<std::uint64_t>::max())); // until there are no more
    return fail(sanitizeError(error));
}

Result<> Connection::waitUntilHandled(Context const& context, std::uint64_t messageCount)
{
    std::unique_lock lock(mutex_);
    auto const handled = [&] { return ended_ || handled_ >= messageCount; };
    auto const deadline = context.deadline();
    if (!(deadline ? changed_.wait_until(lock, context.stopToken(), *deadline, handled)
                   : changed_.wait(lock, context.stopToken(), handled)))
        return context.check();
    return {};
}

Result<> Connection::notify(std::string_view method, json::Value params)
{
    if (auto sent = transport_->Notify(method, std::move(params)); !sent)
        return fail(sanitizeError(std::move(sent).error()));
    return {};
}

Result<> Connection::respond(json::Raw const& id, json::Value result)
{
    if (auto sent = transport_->Respond(id, std::move(result)); !sent)
        return fail(sanitizeError(std::move(sent).error()));
    return {};
}

void Connection::refuse(json::Raw const& id, std::int64_t code, std::string message)
{
    (void)transport_->RespondError(id, { code, std::move(message) }); // only fails when the agent has ended
}

} // namespace zelvik::airuntime::cursor
