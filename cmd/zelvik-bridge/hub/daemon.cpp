#include "hub/daemon.h"

#include "api/gate.h"
#include "net/http_server.h"

#include <thread>

namespace zelvik {

using namespace std::chrono_literals;

http::Handler daemonHandler(Bridge& bridge)
{
    // Requests may outlive the server, so the handler shares ownership of the routes.
    auto const routes = std::make_shared<api::RouteTable>(bridge.isDesktop());
    bridge.registerDaemonRoutes(*routes);
    auto const handler
        = api::corsWrap([routes](http::Request& request, http::Reply& reply) { routes->serve(request, reply); });
    return bridge.isDesktop() ? api::loopbackHostWrap(handler) : handler;
}

void savePort(Bridge& bridge, int port)
{
    auto const save = [&settings = *bridge.foundation.config, port] {
        return settings.change([port](Config& config) { config.bridge_port = port; });
    };
    auto const saved = save();
    if (saved)
        return;
    bridge.foundation.log("warning: could not persist bridge_port to config: {}", saved.error().text());
    bridge.tasks.start("bridge port", [save](Context const& context) {
        while (context.sleep(1s) && !save()) { }
    });
}

Result<> RunDaemon(Bridge& bridge, std::int64_t port)
{
    auto& log = bridge.foundation.log;
    if (!std::in_range<std::uint16_t>(port))
        return fail("listen: there is no port {}", port);
    auto const peers = bridge.isDesktop() ? http::Peers::SameUser : http::Peers::AnyUser;
    auto const server
        = TRY(within("listen", http::Server::listen(static_cast<int>(port), daemonHandler(bridge), log, peers)));
    savePort(bridge, server->port());
    log("daemon listening on http://127.0.0.1:{}", server->port());

    std::jthread const stopWatcher([&] {
        while (bridge.untilStop().sleep(1h)) { }
        // Containers may take longer to stop than requests get. Their runs end first, or they would count as failed.
        bridge.codeAgent.stop();
        bridge.sandbox.engine.sandboxShutdownAll();
        server->shutdown(5s);
    });
    bridge.startDaemonTasks();

    auto const served = server->serve();
    bridge.stop(); // ends the watcher when the server stopped by itself
    return served;
}

} // namespace zelvik
