#include "permission/needs_input.h"

#include "base/text.h"
#include "net/http_client.h"
#include "permission/broker.h"
#include "platform/system.h"

namespace zelvik::permission {

bool needsInputNotify::isConfigured() const
{
    return !url.empty() && !token.empty() && attended;
}

void needsInputNotify::watch(Context const& context, Clock& clock, std::function<bool()> const& isStillHeld) const
{
    for (Duration const delay : { needsInputGrace, needsInputRenotify }) {
        if (!clock.sleep(context, delay) || !isStillHeld() || attended())
            return;
        (void)postNeedsInput(context, *this);
    }
}

json::Object mergeNeedsInputPayload(json::Object base, pendingPermission const& held)
{
    auto const& ask = held.Ask;
    base["reqId"] = held.ReqID;
    base["kind"] = ask.Kind;
    base["tool"] = ask.Signals.Tool;
    base["command"] = ask.Signals.Command;
    base["reason"] = held.Reason;
    if (ask.isQuestion())
        base["question"] = ask.Question;
    return base;
}

Result<> postNeedsInput(Context const& context, needsInputNotify const& notification)
{
    http::ClientRequest request {
        .method = "POST",
        .url = notification.url,
        .body = json::encode(json::Value(notification.body)),
        .timeout = std::chrono::seconds(15),
    };
    request.headers.set("Content-Type", "application/json");
    request.headers.set("X-Code-Agent-Needs-Input-Token", notification.token);
    if (auto const tenant = environment("AGENT_TENANT"); !tenant.empty())
        request.headers.set("X-Code-Agent-Tenant", tenant);
    TRY(http::send(context, request));
    return {};
}

} // namespace zelvik::permission
