/*
 * Registers a placeholder under /video-studio/ for each listed name, so that these paths have a
 * route that reports them as unavailable.
 */
#include "video/video_routes.h"

namespace zelvik::video {

void registerRoutes(api::RouteTable& routes)
{
    for (char const* name : { "workspace", "doctor", "preview", "publish", "chat", "attach", "stop", "files", "import",
             "upload", "tools", "tools/install", "environments/install" })
        routes.add(api::unavailableRoute(fmt::format("/video-studio/{}", name)));
}

} // namespace zelvik::video
