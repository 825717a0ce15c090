#include "hub/daemon.h"

#include "core/device_routes.h"

namespace zelvik {

namespace {

// Asked by the desktop shell when it closes. Answers before anything stops.
void handleInternalShutdown(Bridge& bridge, http::Request& request, http::Reply& reply)
{
    if (request.method != "POST")
        return http::writeError(reply, 405, "POST only");
    auto const token = bridge.foundation.config->snapshot().shutdown_token;
    if (token.empty() || !sameRemoteHostAccessToken(request.headers.get("Authorization"), token))
        return http::writeError(reply, 403, "forbidden");
    http::writeJSON(reply, 202, json::Object { { "ok", true } });
    if (!bridge.tasks.start("shutdown", [&bridge](Context const&) { bridge.Shutdown(); }))
        bridge.Shutdown(); // it has been promised
}

// Pages ask for these, and this version says plainly that it doesn't have them.
void registerUnavailableRoutes(http::routeMux& routes)
{
    for (char const* path : { "/local-loop/enabled", "/video-studio/workspace", "/video-studio/doctor",
             "/video-studio/preview", "/video-studio/publish", "/video-studio/chat", "/video-studio/attach",
             "/video-studio/stop", "/video-studio/files", "/video-studio/import", "/video-studio/upload",
             "/video-studio/tools", "/video-studio/tools/install", "/video-studio/environments/install" }) {
        routes.handle(path,
            [](http::Request&, http::Reply& reply) { http::writeError(reply, 501, "not available in this version"); });
    }
}

void registerDesktopRoutes(Bridge& bridge, http::routeMux& routes)
{
    routes.handle("/internal/shutdown",
        [&bridge](http::Request& request, http::Reply& reply) { handleInternalShutdown(bridge, request, reply); });
    bridge.statusRoutes.registerDesktopRoutes(routes);
    bridge.settingsRoutes.registerRoutes(routes);
    bridge.mcp.registerRoutes(routes);
    bridge.wiki.registerRoutes(routes);
    bridge.deviceRoutes.registerDesktopRoutes(routes);
    bridge.remoteHostRoutes.registerRoutes(routes);
    registerUnavailableRoutes(routes);
}

} // namespace

void registerDaemonRoutes(Bridge& bridge, http::routeMux& routes)
{
    bridge.statusRoutes.registerDaemonRoutes(routes);
    bridge.deviceRoutes.registerDaemonRoutes(routes);
    bridge.artifactRoutes.registerRoutes(routes);
    bridge.builderEvents.registerRoutes(routes);
    if (bridge.isDesktop())
        registerDesktopRoutes(bridge, routes);
}

} // namespace zelvik
