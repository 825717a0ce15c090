// Which web pages may use the bridge. It listens on this computer only, but every page that a browser here shows could
// call it, so each request is judged by its Origin header: a listed origin must match whole, whatever its case.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace zelvik::api {

// Listed origins, and callers that are no page at all. The rule for every route; the two below narrow it.
bool terminalOriginAllowed(std::string_view origin);

// Listed origins only.
bool permissionOriginAllowed(std::string_view origin);

// Pages that the desktop itself shows, not the service's web application.
bool desktopSetupOriginAllowed(std::string_view origin);

// The hosts whose pages may open a WebSocket.
std::vector<std::string> const& bridgeWSOriginPatterns();

} // namespace zelvik::api
