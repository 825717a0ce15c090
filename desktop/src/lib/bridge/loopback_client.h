// The shell's HTTP client for the bridge. Sends nothing to a server of another user.
#pragma once

#include "base/context.h"
#include "lib/bridge/bridge_config.h"
#include "net/http_client.h"

namespace zelvik {

std::string bridge_url(std::uint16_t port, std::string_view path);

// Follows no redirects, so that nothing is sent elsewhere.
Result<http::ClientResponse> send_to_bridge(Context const&, http::ClientRequest);

// Sends no credentials. Times out after 3 s of inactivity. Returns the JSON response whatever its status.
Result<json::Value> post_loopback_raw(Context const&, std::string const& url, json::Value const& body);

// For routes that require a bearer token. Fails on any status outside 2xx, and after 30 s in total.
Result<json::Value> post_bridge_json(
    Context const&, std::string const& url, std::string const& token, json::Value const& body);

// Whether the bridge is what listens on the port. The port in config.json may have been reused by another program, so
// check this before sending anything to it.
bool is_active_bridge(Context const&, std::uint16_t port, Duration timeout);

// The port of the running bridge.
Result<std::uint16_t> resolve_bridge_port(Context const&, Result<Path> const& config = bridge_config_path());

} // namespace zelvik
