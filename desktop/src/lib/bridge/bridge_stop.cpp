#include "lib/bridge/bridge_stop.h"

#include "lib/bridge/loopback_client.h"
#include "platform/socket.h"

namespace zelvik {

using namespace std::chrono_literals;

// A busy bridge that saves must not be taken for one that is gone.
constexpr Duration answer_patience = 3s;
constexpr Duration port_patience = 5s;

bool stop_bridge_gracefully(Result<Path> const& path, Clock& clock)
{
    auto const context = Context::background(); // the shell's own may have ended already
    auto const config = read_bridge_config(path).value_or(nullptr);
    auto const port = written_bridge_port(config);
    std::string const token(config.textAt("shutdown_token"));
    if (!port || token.empty() || !is_active_bridge(context, *port, answer_patience)
        || !post_bridge_json(context, bridge_url(*port, "/internal/shutdown"), token, json::Object()))
        return false;

    auto const deadline = clock.steadyNow() + port_patience;
    while (Socket::connect(context, "127.0.0.1", *port)) {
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
