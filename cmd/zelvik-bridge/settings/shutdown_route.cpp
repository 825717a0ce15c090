/*
 * Builds the route that shuts the bridge down: a guard demands POST and the configured bearer
 * token, then the handler replies and starts the shutdown.
 */
#include "settings/shutdown_route.h"

namespace zelvik::settings {

api::Route shutdownRoute(ConfigStore const& config, std::function<void()> startShutdown)
{
    // Whether a reply was started serves as the verdict, which covers a wrong method and a wrong
    // token alike. The token is read per request through a reference, so the config store must
    // outlive the route.
    auto const shutdownToken = api::Guard::credential([&config](http::Request& request, http::Reply& reply) {
        if (http::requireMethod(request, reply, "POST")
            && !api::hasBearerToken(request, config.snapshot().shutdown_token))
            http::writeError(reply, 403, "forbidden");
        return !reply.started();
    });
    auto handleInternalShutdown = [startShutdown = std::move(startShutdown)](http::Request&, http::Reply& reply) {
        http::writeJSON(reply, 202, json::Object { { "ok", true } });
        startShutdown();
    };
    return { "/internal/shutdown", shutdownToken, api::Profile::Desktop, std::move(handleInternalShutdown) };
}

} // namespace zelvik::settings
