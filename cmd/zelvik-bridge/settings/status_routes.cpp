/*
 * Answers the read-only requests about the bridge: whether it is alive, how it was built, which
 * account it uses, what it can do and how its AI providers are doing. Most replies are put
 * together from values fixed at construction and from snapshots of the config taken per request.
 * Provider health is the exception: it asks the runtime registry under a time limit, condenses the
 * answer into counts and a list, and logs a summary only when that differs from the last one. That
 * last summary is the only state the handlers themselves change.
 */
#include "settings/status_routes.h"

#include "base/log.h"
#include "base/text.h"
#include "lib/bridgeprotocol/capabilities.h"
#include "platform/system.h"

#include <functional>

namespace zelvik::settings {

using api::Guard;
using api::Profile;

namespace {

// The time limit passed to the registry for one health request, so that a slow provider can't hold
// up the reply without bound.
constexpr auto providerHealthBudget = std::chrono::seconds(4);

struct providerHealthItem {
    std::string instanceId;
    std::string provider;
    std::string adapterId;
    std::string transport;
    std::string location;
    std::string state;
    std::string version;
    std::uint64_t models = 0;
    std::string message;
    bool late = false;

    static constexpr auto fields = json::fields(json::field("instanceId", &providerHealthItem::instanceId),
        json::field("provider", &providerHealthItem::provider),
        json::optional("adapterId", &providerHealthItem::adapterId),
        json::optional("transport", &providerHealthItem::transport),
        json::field("location", &providerHealthItem::location), json::field("state", &providerHealthItem::state),
        json::optional("version", &providerHealthItem::version), json::field("models", &providerHealthItem::models),
        json::optional("message", &providerHealthItem::message), json::optional("late", &providerHealthItem::late));
};

// Both counts come from a single registry snapshot, so ready never exceeds configured.
struct providerHealthBody {
    bool available = false;
    std::uint64_t configured = 0;
    std::uint64_t ready = 0;
    bool degraded = true;
    bool hasReadyProvider = false;
    std::vector<providerHealthItem> providers;

    static constexpr auto fields = json::fields(json::field("available", &providerHealthBody::available),
        json::field("configured", &providerHealthBody::configured), json::field("ready", &providerHealthBody::ready),
        json::field("degraded", &providerHealthBody::degraded),
        json::field("hasReadyProvider", &providerHealthBody::hasReadyProvider),
        json::field("providers", &providerHealthBody::providers));
};

// Flattens a registry entry for the reply. The health part is always copied, but an entry may have
// no instance; then provider, adapterId, transport and location stay empty and models stays 0.
providerHealthItem itemOf(runtime::aiRuntimeInstanceSnapshot const& entry)
{
    providerHealthItem item { .instanceId = entry.ID,
        .state = entry.Health.State,
        .version = entry.Health.Version,
        .message = entry.Health.Message,
        .late = entry.Health.Late };
    if (auto const& instance = entry.Instance) {
        item.provider = instance->Provider;
        item.adapterId = instance->AdapterID;
        item.transport = instance->Transport;
        item.location = instance->Location;
        item.models = instance->Models.size();
    }
    return item;
}

} // namespace

// Compares and stores under one lock, so when two requests arrive with the same new summary only
// one of them logs it. Before the first call last_ holds no value, which differs even from an
// empty string; a first summary of "" is therefore reported as a change.
bool providerHealthLatch::changed(std::string const& summary)
{
    std::lock_guard lock(mutex_);
    if (last_ == summary)
        return false;
    last_ = summary;
    return true;
}

StatusRoutes::StatusRoutes(BuildStamps stamps, std::string runtime, ConfigStore const& config,
    DeviceState const& device, runtime::localAIRuntimeRegistry& registry, Log& log)
    : stamps_(std::move(stamps))
    , runtime_(std::move(runtime))
    , config_(config)
    , device_(device)
    , registry_(registry)
    , log_(log)
{
}

// The handlers are bound to this, so the object must outlive the table's use of them. Both
// capabilities paths lead to the same handler and differ only in the profile they are registered
// for.
void StatusRoutes::registerRoutes(api::RouteTable& routes)
{
    routes.add({ "/health", Guard::localClient(), Profile::All, std::bind_front(&StatusRoutes::handleHealth, this) });
    routes.add({ "/health/providers", Guard::localClient(), Profile::All,
        std::bind_front(&StatusRoutes::handleProviderHealth, this) });
    routes.add({ "/info", Guard::localClient(), Profile::All, std::bind_front(&StatusRoutes::handleInfo, this) });
    routes.add(
        { "/account", Guard::localClient(), Profile::Desktop, std::bind_front(&StatusRoutes::handleAccount, this) });
    routes.add({ "/code-agent/capabilities", Guard::localClient(), Profile::All,
        std::bind_front(&StatusRoutes::handleCapabilities, this) });
    routes.add({ "/capabilities", Guard::localClient(), Profile::Desktop,
        std::bind_front(&StatusRoutes::handleCapabilities, this) });
}

void StatusRoutes::handleHealth(http::Request&, http::Reply& reply)
{
    http::writeJSON(reply, 200, json::Object { { "ok", true }, { "version", stamps_.Version } });
}

void StatusRoutes::handleProviderHealth(http::Request& request, http::Reply& reply)
{
    if (!http::requireMethod(request, reply, "GET"))
        return;

    providerHealthBody body { .available = true };
    std::vector<std::string> notReady;
    for (auto const& entry : registry_.Snapshot(request.context.withTimeout(providerHealthBudget))) {
        // Each entry is counted as ready or described in notReady, never both. The description
        // includes the health message, so a new message for a provider in the same state also
        // makes a new summary.
        if (entry.Health.State == "ready")
            ++body.ready;
        else
            notReady.push_back(fmt::format("{} is {}: {}", entry.ID, entry.Health.State, entry.Health.Message));
        body.providers.push_back(itemOf(entry));
    }
    body.configured = body.providers.size();
    // Having no providers at all counts as degraded: with 0 of 0 ready the second test is false
    // and the first one decides. With 2 of 3 ready the body says degraded and hasReadyProvider at
    // once.
    body.degraded = body.ready == 0 || body.ready < body.configured;
    body.hasReadyProvider = body.ready > 0;

    // The summary is empty exactly when notReady is, which includes the case of no entries.
    // Passing through the latch, it is logged on the first request and after that only when its
    // text changes, for instance when a provider recovers.
    auto const summary = text::join(notReady, "; ");
    if (providerHealthLog_.changed(summary))
        log_("provider health: {}", summary.empty() ? "every provider is ready" : summary);
    http::writeJSON(reply, 200, body);
}

void StatusRoutes::handleInfo(http::Request&, http::Reply& reply)
{
    // One snapshot serves all config values in the reply, so the address, the tenant and has_auth
    // belong together even if a sign-in is saved meanwhile. The access token itself is not sent,
    // only whether there is one.
    auto const config = config_.snapshot();
    auto const capabilities = bridgeprotocol::Capabilities(runtime_);
    http::writeJSON(reply, 200,
        json::Object {
            { "name", "zelvik-bridge" },
            { "version", stamps_.Version },
            { "build_date", stamps_.BuildDate },
            { "git_commit", stamps_.GitCommit },
            { "api_base", config.api_base },
            { "tenant_id", config.tenant_id },
            { "has_auth", !config.access_token.empty() },
            { "db_path", config_.DBPath().string() },
            { "install_id", device_.InstallID() },
            { "host_name", hostName() },
            { "capabilities", json::Array { "mcp", "search", "sync" } },
            { "runtime", capabilities.Runtime },
            { "protocol", json::Raw { json::encode(capabilities.Protocol) } },
            { "operations", json::Raw { json::encode(capabilities.Operations) } },
            { "adapters", json::Raw { json::encode(capabilities.Adapters) } },
        });
}

void StatusRoutes::handleAccount(http::Request& request, http::Reply& reply)
{
    if (!http::requireMethod(request, reply, "GET"))
        return;
    auto const config = config_.snapshot();
    http::writeJSON(reply, 200,
        json::Object {
            { "api_base", config.api_base }, { "tenant_id", config.tenant_id }, { "user_id", config.user_id } });
}

void StatusRoutes::handleCapabilities(http::Request& request, http::Reply& reply)
{
    if (!http::requireMethod(request, reply, "GET"))
        return;
    http::writeJSON(reply, 200, bridgeprotocol::Capabilities(runtime_));
}

} // namespace zelvik::settings
