/*
 * Orders replies behind the messages that came before them. One thread runs readMessages() and
 * counts what it has handled, while callers in call() wait until that count reaches the number
 * their reply carries. The count and the end flag are shared under the mutex, and each change
 * wakes the waiting callers.
 */
#include "services/airuntime/rpc_connection.h"

#include "services/airuntime/provider_text.h"

#include <limits>

namespace zelvik::airuntime {

RPCConnection::RPCConnection(std::unique_ptr<RPCTransport> transport, std::string defaultErrorText)
    : transport_(std::move(transport))
    , defaultErrorText_(std::move(defaultErrorText))
{
}

void RPCConnection::readMessages(std::function<void(RPCMessage const&)> const& handle)
{
    while (auto const message = transport_->Messages().pop(Context::background())) {
        // Runs without the lock and is counted only after it returns. A reply with 3 messages
        // before it is thus held back until the third handler is done. A handler that used call()
        // could wait for its own message to be counted.
        handle(*message);
        std::lock_guard lock(mutex_);
        ++handled_;
        changed_.notify_all();
    }
    std::lock_guard lock(mutex_);
    // Releases callers whose count can no longer be reached, such as those waiting for the
    // maximum.
    ended_ = true;
    changed_.notify_all();
}

Result<json::Raw> RPCConnection::call(Context const& context, std::string_view method, json::Value params)
{
    TRY(context.check());
    auto reply = transport_->Call(context, method, std::move(params));
    if (reply) {
        TRY(waitUntilHandled(context, reply->MessagesBefore));
        return std::move(reply->Result);
    }
    auto const& error = reply.error();
    // A refusal is a reply too, so it keeps its place behind earlier messages.
    if (auto const* refusal = error.detail<RPCReply>())
        TRY(waitUntilHandled(context, refusal->MessagesBefore));
    else if (error.is(errRPCEnded))
        TRY(waitUntilHandled(context, std::numeric_limits<std::uint64_t>::max())); // until there are no more
    return fail(sanitizeError(error));
}

Result<> RPCConnection::waitUntilHandled(Context const& context, std::uint64_t messageCount)
{
    std::unique_lock lock(mutex_);
    auto const handled = [&] { return ended_ || handled_ >= messageCount; };
    auto const deadline = context.deadline();
    bool const done = deadline ? changed_.wait_until(lock, context.stopToken(), *deadline, handled)
                               : changed_.wait(lock, context.stopToken(), handled);
    // A wait that ended early reports why: cancelled or past the deadline.
    return done ? Result<>() : context.check();
}

Result<> RPCConnection::notify(std::string_view method, json::Value params)
{
    auto const sent = transport_->Notify(method, std::move(params));
    return sent ? sent : fail(sanitizeError(sent.error()));
}

Result<> RPCConnection::respond(json::Raw const& id, json::Value result)
{
    auto const sent = transport_->Respond(id, std::move(result));
    return sent ? sent : fail(sanitizeError(sent.error()));
}

void RPCConnection::refuse(json::Raw const& id, std::int64_t code, std::string message)
{
    (void)transport_->RespondError(id, { code, std::move(message) }); // only fails when the tool has ended
}

Error RPCConnection::sanitizeError(Error const& error) const
{
    // Returned unchanged so that callers can still tell these causes apart.
    if (error.is(Cause::Cancelled) || error.is(Cause::DeadlineExceeded))
        return error;
    // The text comes back trimmed, so a blank one gets the default.
    auto text = sanitizeOutput(error.text());
    return Error(text.empty() ? defaultErrorText_ : std::move(text));
}

} // namespace zelvik::airuntime
