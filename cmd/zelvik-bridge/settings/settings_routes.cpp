/*
 * Answers local HTTP requests that store the user's sign-in and that read or change web access,
 * the preferred backend and the development environment. A write checks the method, decodes the
 * JSON body into one of the small structs below, saves through the config store or the device
 * state, and then replies. A sign-in is also checked against the cloud before it is saved. The
 * listeners and the tool launcher hear of a change only after the save has succeeded, so a failed
 * save leaves them as they were.
 */
#include "settings/settings_routes.h"

#include "base/log.h"
#include "base/text.h"
#include "cloud/sign_in_check.h"
#include "launch/wsl.h"

namespace zelvik::settings {

using api::Guard;
using api::Profile;

namespace {

struct SignIn {
    std::string access_token;
    std::uint64_t tenant_id = 0;
    std::uint64_t user_id = 0;
    std::string api_base;

    static constexpr auto fields
        = json::fields(json::field("access_token", &SignIn::access_token), json::field("tenant_id", &SignIn::tenant_id),
            json::field("user_id", &SignIn::user_id), json::field("api_base", &SignIn::api_base));

    // An empty value keeps the stored one. Returns whether the account has another owner.
    bool applyTo(Config& config) const
    {
        // The old owner has to be read before the updates below, because the comparison at the end
        // sees the config after them.
        auto const before = cloud::CloudAccount(config).owner();
        // The default value of a type counts as empty: "" for strings and 0 for ids. A body with a
        // new access_token, tenant_id 0, user_id 0 and an empty api_base replaces the token and
        // leaves the other three alone. It follows that a sign-in can't clear a stored field.
        auto const update = [](auto& value, auto const& next) {
            if (next != std::remove_cvref_t<decltype(next)>())
                value = next;
        };
        update(config.access_token, access_token);
        update(config.tenant_id, tenant_id);
        update(config.user_id, user_id);
        update(config.api_base, api_base);
        return cloud::CloudAccount(config).owner() != before;
    }
};

struct WebAccess {
    bool allow = false;

    static constexpr auto fields = json::fields(json::field("allow", &WebAccess::allow));
};

struct PreferredBackend {
    std::string model;
    std::string provider;

    static constexpr auto fields = json::fields(
        json::field("model", &PreferredBackend::model), json::field("provider", &PreferredBackend::provider));
};

// The route's JSON keys differ from those in device.json.
struct DevEnvironmentBody {
    std::string target;
    std::string distro;
    std::string projectRoot;
    std::string claudePath;
    std::string codexPath;
    std::string cursorPath;
    std::string opencodePath;

    static constexpr auto fields = json::fields(json::field("target", &DevEnvironmentBody::target),
        json::field("distro", &DevEnvironmentBody::distro),
        json::field("projectRoot", &DevEnvironmentBody::projectRoot),
        json::field("claudePath", &DevEnvironmentBody::claudePath),
        json::field("codexPath", &DevEnvironmentBody::codexPath),
        json::field("cursorPath", &DevEnvironmentBody::cursorPath),
        json::field("opencodePath", &DevEnvironmentBody::opencodePath));

    // Trims each value, so " Ubuntu " is stored as "Ubuntu" and a value of only white space
    // becomes empty. The result is filled by position and its values are all built from strings,
    // so the order here must follow the members of DevEnvironment; the compiler would not notice a
    // swap.
    DevEnvironment trimmed() const
    {
        auto const clean = [](std::string const& value) { return std::string(text::trim(value)); };
        return { clean(target), clean(distro), clean(projectRoot), clean(claudePath), clean(codexPath),
            clean(cursorPath), clean(opencodePath) };
    }
};

void allowMethods(http::Reply& reply, char const* methods)
{
    reply.headers.set("Access-Control-Allow-Methods", methods);
    reply.headers.set("Access-Control-Allow-Headers", "Content-Type");
}

// The routes under /config: GET reads, PUT and POST write. False when the request has been refused.
bool acceptSetting(http::Request const& request, http::Reply& reply)
{
    // The headers are set before the method is checked, so the 405 reply carries them too.
    allowMethods(reply, "GET, PUT, POST, OPTIONS");
    if (request.method == "GET" || request.method == "PUT" || request.method == "POST")
        return true;
    http::writePlainError(reply, 405, "method not allowed");
    return false;
}

void writeBadJSON(http::Reply& reply, Error const& error)
{
    http::writePlainError(reply, 400, "bad JSON: " + error.text());
}
void writeSaveError(http::Reply& reply, Error const& error)
{
    http::writePlainError(reply, 500, "save: " + error.text());
}

} // namespace

SettingsRoutes::SettingsRoutes(
    ConfigStore& config, DeviceState& device, launch::ToolLauncher& launcher, Log& log, Listeners listeners)
    : config_(config)
    , device_(device)
    , launcher_(launcher)
    , log_(log)
    , listeners_(std::move(listeners))
{
}

// Each handler is bound to the plain this pointer. The object must therefore stay at its address
// for as long as the route table can call it.
void SettingsRoutes::registerRoutes(api::RouteTable& routes)
{
    routes.add({ "/auth", Guard::localClient(), Profile::Desktop, std::bind_front(&SettingsRoutes::handleAuth, this) });
    routes.add({ "/config/web-access", Guard::localClient(), Profile::Desktop,
        std::bind_front(&SettingsRoutes::handleWebAccess, this) });
    routes.add({ "/config/preferred-backend", Guard::localClient(), Profile::Desktop,
        std::bind_front(&SettingsRoutes::handlePreferredBackend, this) });
    routes.add({ "/config/dev-environment", Guard::localClient(), Profile::Desktop,
        std::bind_front(&SettingsRoutes::handleDevEnvironment, this) });
}

void SettingsRoutes::handleAuth(http::Request& request, http::Reply& reply)
{
    allowMethods(reply, "POST, OPTIONS");
    if (request.method != "POST")
        return http::writePlainError(reply, 405, "method not allowed");
    auto const signIn = http::readJSON<SignIn>(request);
    if (!signIn)
        return writeBadJSON(reply, signIn.error());

    // A wrong token or address must not cost the user a sign-in that works. The check doesn't end with the request: the
    // desktop shell disconnects after three seconds.
    auto const current = config_.snapshot();
    // The check runs on the stored config with the body laid over it, so a body that brings only a
    // new token is tried with the stored tenant and address. This is a local copy: if the check
    // fails, nothing has been saved.
    auto next = current;
    signIn->applyTo(next);
    auto const accepted
        = cloud::checkSignIn(Context::background(), cloud::CloudAccount(next), cloud::CloudAccount(current));
    if (!accepted)
        return http::writePlainError(reply, 502, accepted.error().text());

    bool accountChanged = false;
    Config stored;
    // The body is applied again to the config that change() hands out, instead of saving the copy
    // that was checked. Another request may have changed a setting while the check was running,
    // and writing back the older copy would undo it. The owner is compared against this same
    // config, and stored keeps the result for the log and the reply.
    auto const saved = config_.change([&](Config& config) {
        accountChanged = signIn->applyTo(config);
        stored = config;
    });
    if (!saved)
        return writeSaveError(reply, saved.error());
    log_("auth updated (tenant={}, user={})", stored.tenant_id, stored.user_id);

    // Providers are refreshed only if the sign-in brought another owner. A failure is logged and
    // the reply is still 200, because the sign-in itself has been saved by now.
    if (accountChanged && !listeners_.refreshProviders())
        log_("runtime account refresh failed");
    listeners_.onSignedIn();
    http::writeJSON(reply, 200, json::Object { { "ok", true }, { "tenant_id", stored.tenant_id } });
}

void SettingsRoutes::handleWebAccess(http::Request& request, http::Reply& reply)
{
    if (!acceptSetting(request, reply))
        return;
    if (request.method == "GET")
        return http::writeJSON(reply, 200, WebAccess { config_.snapshot().allow_web_access });
    auto const body = http::readJSON<WebAccess>(request);
    if (!body)
        return writeBadJSON(reply, body.error());
    // Only this one field is touched inside the change, so the rest of the config keeps its
    // current values.
    if (auto const saved = config_.change([&](Config& config) { config.allow_web_access = body->allow; }); !saved)
        return writeSaveError(reply, saved.error());
    log_("web access set to {}", body->allow);
    http::writeJSON(reply, 200, *body);
}

void SettingsRoutes::handlePreferredBackend(http::Request& request, http::Reply& reply)
{
    if (!acceptSetting(request, reply))
        return;
    if (request.method != "GET") {
        auto const body = http::readJSON<PreferredBackend>(request);
        if (!body)
            return writeBadJSON(reply, body.error());
        if (auto const saved = device_.SetPreferredBackend(body->provider, body->model); !saved)
            return writeSaveError(reply, saved.error());
    }
    // GET and the writes share this ending. The state is read after the save, so a write answers
    // with what is stored, not with a copy of its body.
    auto const device = device_.snapshot();
    if (request.method != "GET")
        log_("preferred backend set to provider={} model={}", text::quote(device.PreferredBackendProvider),
            text::quote(device.PreferredBackendModel));
    // The struct takes the model first, whereas SetPreferredBackend above takes the provider
    // first. Both are strings, so mixing them up would still compile.
    http::writeJSON(reply, 200, PreferredBackend { device.PreferredBackendModel, device.PreferredBackendProvider });
}

void SettingsRoutes::handleDevEnvironment(http::Request& request, http::Reply& reply)
{
    if (!acceptSetting(request, reply))
        return;
    if (request.method != "GET") {
        auto const body = http::readJSON<DevEnvironmentBody>(request);
        if (!body)
            return writeBadJSON(reply, body.error());
        if (auto const saved = device_.SetDevEnvironment(body->trimmed()); !saved)
            return writeSaveError(reply, saved.error());
        // The launcher gets the stored environment before the providers are refreshed, so it no
        // longer holds the old one when the refresh starts.
        launcher_.setDevEnvOverride(device_.snapshot().DevEnv);
        // A failed refresh doesn't undo the save: it is logged, and the request goes on to report
        // the stored settings.
        if (auto const refreshed = listeners_.refreshProviders(); !refreshed)
            log_("managed AI runtime refresh failed: {}", refreshed.error().text());
        auto const stored = device_.snapshot().DevEnv;
        log_("dev environment set to target={} distro={}", text::quote(stored.Target), text::quote(stored.Distro));
    }
    // Reached by GET and by successful writes alike. The stored values are read again here, and
    // the list of WSL distributions is fetched anew for each reply, within the context of the
    // request.
    auto const stored = device_.snapshot().DevEnv;
    json::Array distributions;
    for (auto& name : launch::wslDistros(request.context, launcher_.environment()))
        distributions.push_back(std::move(name));
    http::writeJSON(reply, 200,
        json::Object { { "target", stored.Target }, { "distro", stored.Distro }, { "projectRoot", stored.ProjectRoot },
            { "claudePath", stored.ClaudePath }, { "codexPath", stored.CodexPath }, { "cursorPath", stored.CursorPath },
            { "opencodePath", stored.OpenCodePath }, { "os", "windows" }, // the pages expect this value on every system
            { "wslDistros", std::move(distributions) } });
}

} // namespace zelvik::settings
