// The shell's calls to the bridge, over HTTP on this computer.
#pragma once

#include "base/context.h"
#include "lib/bridge/bridge_config.h"

namespace zelvik {

std::string bridge_url(std::uint16_t port, std::string_view path);

// Sends no credential. Gives up after 3 s of silence. Whatever JSON comes back is the answer, with any status.
Result<json::Value> post_loopback_raw(Context const&, std::string const& url, json::Value const& body);

// For routes that ask for a token. Any status but 200-299 is a failure; 30 s for everything.
Result<json::Value> post_bridge_json(
    Context const&, std::string const& url, std::string const& token, json::Value const& body);

// Whether it is the bridge that listens there. The port in config.json may be another program's by now: ask before
// anything is sent to it.
bool is_active_bridge(Context const&, std::uint16_t port, Duration patience);

// The port of the running bridge.
Result<std::uint16_t> resolve_bridge_port(Context const&, Result<Path> const& config = bridge_config_path());

} // namespace zelvik
