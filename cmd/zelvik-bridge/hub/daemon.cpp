#include "hub/daemon.h"

#include "hub/cross_origin.h"
#include "net/http_server.h"

#include <thread>

namespace zelvik {

using namespace std::chrono_literals;

Result<> RunDaemon(Bridge& bridge, std::int64_t port)
{
    auto& log = bridge.foundation.log;
    // Shared, because a request that outlasts its time still finds its way.
    auto const routes = std::make_shared<http::Routes>();
    registerDaemonRoutes(bridge, *routes);

    if (!std::in_range<std::uint16_t>(port))
        return fail("listen: there is no port {}", port);
    auto const server = TRY(within("listen",
        http::Server::listen(static_cast<int>(port),
            corsWrap([routes](http::Request& request, http::Reply& reply) { routes->serve(request, reply); }), log)));
    if (auto const saved
        = bridge.foundation.config->change([&](Config& config) { config.bridge_port = server->port(); });
        !saved)
        log("warning: could not persist bridge_port to config: {}", saved.error().text());
    log("daemon listening on http://127.0.0.1:{}", server->port());

    std::jthread const stopWatcher([&] {
        while (bridge.untilStop().sleep(1h)) { }
        server->shutdown(5s);
    });
    if (bridge.isDesktop()) {
        bridge.tasks.start("cloud sync", [&](Context const& context) { bridge.wiki.runSyncLoop(context); });
        bridge.tasks.start("skill sync", [&](Context const& context) { bridge.skillSync.runSkillSyncLoop(context); });
        bridge.registerDevice();
    }

    auto const served = server->serve();
    bridge.stop(); // a server that ends by itself takes the watcher along
    return served;
}

} // namespace zelvik
