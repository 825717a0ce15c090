#include "permission/needs_input.h"

#include "net/http_client.h"
#include "platform/system.h"

namespace zelvik::permission {

using namespace std::chrono_literals;

namespace {

constexpr auto needsInputGrace = 25s;
constexpr auto needsInputRenotify = 10min;

void postNeedsInput(Context const& context, needsInputNotify const& notification)
{
    http::ClientRequest request {
        .method = "POST",
        .url = notification.url,
        .body = json::encode(notification.body),
        .timeout = 15s,
    };
    request.headers.set("Content-Type", "application/json");
    request.headers.set("X-Code-Agent-Needs-Input-Token", notification.token);
    if (auto tenant = environment("AGENT_TENANT"); !tenant.empty())
        request.headers.set("X-Code-Agent-Tenant", std::move(tenant));
    (void)http::send(context, request);
}

} // namespace

std::optional<needsInputNotify> buildNeedsInputNotify(
    PermissionRun const& run, std::shared_ptr<generation::activeGen const> generation)
{
    if (run.NeedsInputURL.empty() || run.NeedsInputToken.empty())
        return std::nullopt;
    return needsInputNotify {
        .url = run.NeedsInputURL,
        .token = run.NeedsInputToken,
        .attended = [generation = std::move(generation)] { return generation && generation->hasSubscribers(); },
        .body = { { "runRef", run.ID } },
    };
}

void watchHeldRequest(
    Context const& context, Clock& clock, needsInputNotify const& notification, std::function<bool()> const& isHeld)
{
    for (Duration const wait : { Duration(needsInputGrace), Duration(needsInputRenotify) }) {
        if (!clock.sleep(context, wait) || !isHeld() || notification.attended())
            return;
        postNeedsInput(context, notification);
    }
}

} // namespace zelvik::permission
