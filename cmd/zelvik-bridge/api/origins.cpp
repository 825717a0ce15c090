#include "api/origins.h"

#include "base/text.h"
#include "lib/bridgeprotocol/service_hosts.h"

#include <algorithm>

namespace zelvik::api {

namespace {

constexpr std::string_view serviceWebOrigin = "https://" ZELVIK_WEB_HOST;

constexpr std::string_view terminalAllowedOrigins[] = {
    // The shell's pages, in each form that web views use for a custom scheme.
    "zelvik-app://localhost",
    "http://zelvik-app.localhost",
    "https://zelvik-app.localhost",
    // The web view's own pages.
    "zelvik-view://localhost",
    "http://zelvik-view.localhost",
    "https://zelvik-view.localhost",
    // The pages' development server.
    "http://localhost:3001",
    serviceWebOrigin,
};

std::string normalized(std::string_view origin)
{
    return text::toLower(text::trim(origin));
}

bool isListed(std::string_view normalizedOrigin)
{
    return std::ranges::find(terminalAllowedOrigins, normalizedOrigin) != std::end(terminalAllowedOrigins);
}

} // namespace

bool terminalOriginAllowed(std::string_view origin)
{
    auto const page = normalized(origin);
    return page.empty() || isListed(page);
}

bool permissionOriginAllowed(std::string_view origin)
{
    return isListed(normalized(origin));
}

bool desktopSetupOriginAllowed(std::string_view origin)
{
    auto const page = normalized(origin);
    return page != serviceWebOrigin && isListed(page);
}

std::vector<std::string> const& bridgeWSOriginPatterns()
{
    static std::vector<std::string> const patterns
        = { "zelvik-app.localhost", "zelvik-view.localhost", "localhost:3001", ZELVIK_WEB_HOST, "localhost" };
    return patterns;
}

} // namespace zelvik::api
