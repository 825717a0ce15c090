#include "lib/bridge/bridge_stop.h"

#include "lib/bridge/loopback_client.h"
#include "net/loopback_port.h"

namespace zelvik {

using namespace std::chrono_literals;

// Generous, so that a busy bridge isn't mistaken for a dead one and killed before it has saved.
constexpr Duration probe_timeout = 3s;
constexpr Duration port_close_timeout = 5s;

bool stop_bridge_gracefully(Result<Path> const& path, Clock& clock)
{
    auto const context = Context::background(); // the shell's context may already be cancelled
    auto const config = read_bridge_config(path).value_or(nullptr);
    auto const port = configured_bridge_port(config);
    std::string const token(config.textAt("shutdown_token"));
    if (!port || token.empty() || !is_active_bridge(context, *port, probe_timeout)
        || !post_bridge_json(context, bridge_url(*port, "/internal/shutdown"), token, json::Object()))
        return false;

    auto const deadline = clock.steadyNow() + port_close_timeout;
    while (isPortAlive(*port)) {
        (void)clock.sleep(context, 100ms);
        if (clock.steadyNow() >= deadline)
            return false;
    }
    return true;
}

void kill_bridge_tree(ChildProcess& child)
{
    if (!killProcessTree(child.id()))
        child.kill();
}

} // namespace zelvik
