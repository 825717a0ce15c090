// Which web pages may use the bridge. Any page open in a local browser can reach a loopback port, so each request's
// Origin header is checked. It must equal a listed origin, ignoring case.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace zelvik::api {

// Listed origins, and callers that send no origin. Applies to every route; the two below are stricter.
bool terminalOriginAllowed(std::string_view origin);

// Listed origins only.
bool permissionOriginAllowed(std::string_view origin);

// Only pages that the desktop shell shows, not the service's web application.
bool desktopSetupOriginAllowed(std::string_view origin);

// The hosts of the listed origins, for opening a WebSocket. The gate has checked the whole origin.
std::vector<std::string> const& bridgeWSOriginPatterns();

} // namespace zelvik::api
