#include "permission/broker.h"

#include "base/crypto.h"
#include "net/http.h"

namespace zelvik::permission {

using namespace permissionVerdict;

std::string pendingPermission::frame() const
{
    json::Object event {
        { "type", "permission_request" },
        { "reqId", ReqID },
        { "kind", Ask.Kind },
        { "tool", Ask.Signals.Tool },
        { "command", Ask.Signals.Command },
        { "network", Ask.Signals.Network },
        { "scope", primaryScope(Ask.Signals) },
        { "signature", Signature },
        { "reason", Reason },
    };
    if (Ask.isClarification()) {
        event["question"] = Ask.Question;
        if (!Ask.Options.empty())
            event["options"] = json::Array(Ask.Options.begin(), Ask.Options.end());
    }
    return http::sseFrame("permission_request", json::encode(event));
}

permissionDecision permissionBroker::request(Context const& context,
    std::shared_ptr<generation::activeGen> const& generation, std::optional<needsInputNotify> notification,
    permissionAsk ask)
{
    if (ask.Kind.empty())
        ask.Kind = "permission";
    pendingPermission held;
    if (!ask.isClarification()) {
        auto ruling = ruleset_().evaluate(ask.Posture, ask.Signals);
        if (ruling.Verdict != permissionVerdict::ask)
            return { .Verdict = std::move(ruling.Verdict), .Reason = std::move(ruling.Reason) };
        held.Reason = std::move(ruling.Reason);
        held.Signature = sessionSignature(ask.Signals);
        std::lock_guard lock(mutex_);
        auto const allowed = allowlist_.find(ask.SessionKey);
        if (allowed != allowlist_.end() && allowed->second.contains(held.Signature))
            return { .Verdict = allow, .Scope = "session", .Reason = "Allowed for this session." };
    }
    held.Ask = std::move(ask);
    return hold(context, generation, std::move(notification), std::move(held));
}

permissionDecision permissionBroker::hold(Context const& context,
    std::shared_ptr<generation::activeGen> const& generation, std::optional<needsInputNotify> notification,
    pendingPermission held)
{
    auto id = crypto::randomHex(16);
    if (!id)
        return { .Verdict = deny, .Reason = "The request could not be put to the user." };
    held.ReqID = *std::move(id);
    held.Decision = std::make_shared<Queue<permissionDecision>>(1);
    {
        std::lock_guard lock(mutex_);
        pending_.emplace(held.ReqID, held);
    }
    if (generation)
        generation->record(held.frame());
    auto const watch = notification ? startWatch(*std::move(notification), held) : Task();
    auto decision = held.Decision->pop(context);
    watch.cancel();

    std::lock_guard lock(mutex_);
    if (!decision) {
        pending_.erase(held.ReqID);
        return { .Verdict = deny, .Reason = "Run stopped before a decision was made." };
    }
    if (decision->Verdict == allow && decision->Scope == "session" && !held.Signature.empty())
        allowlist_[held.Ask.SessionKey].insert(held.Signature);
    return *std::move(decision);
}

Task permissionBroker::startWatch(needsInputNotify notification, pendingPermission const& held)
{
    auto& body = notification.body;
    body["reqId"] = held.ReqID;
    body["kind"] = held.Ask.Kind;
    body["tool"] = held.Ask.Signals.Tool;
    body["command"] = held.Ask.Signals.Command;
    body["reason"] = held.Reason;
    if (held.Ask.isClarification())
        body["question"] = held.Ask.Question;
    return tasks_.start("needs-input notification",
        [this, notification = std::move(notification), id = held.ReqID](Context const& context) {
            watchHeldRequest(context, clock_, notification, [&] { return isPending(id); });
        });
}

bool permissionBroker::resolve(std::string_view requestId, permissionDecision decision)
{
    std::unique_lock lock(mutex_);
    auto const entry = pending_.find(requestId);
    if (entry == pending_.end())
        return false;
    auto const held = pending_.extract(entry);
    lock.unlock();
    return held.mapped().Decision->tryPush(std::move(decision));
}

std::size_t permissionBroker::cancelGen(std::string_view genKey)
{
    auto const held = pendingFor(genKey);
    return std::ranges::count_if(
        held, [&](auto const& each) { return resolve(each.ReqID, { .Verdict = deny, .Reason = "Run stopped." }); });
}

std::vector<pendingPermission> permissionBroker::pendingFor(std::string_view genKey) const
{
    std::lock_guard lock(mutex_);
    std::vector<pendingPermission> found;
    for (auto const& [id, held] : pending_) {
        if (held.Ask.GenKey == genKey)
            found.push_back(held);
    }
    return found;
}

bool permissionBroker::isPending(std::string_view requestId) const
{
    std::lock_guard lock(mutex_);
    return pending_.contains(requestId);
}

} // namespace zelvik::permission
