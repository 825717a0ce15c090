#include "api/origins.h"

#include "base/text.h"
#include "lib/bridgeprotocol/service_hosts.h"

#include <algorithm>

namespace zelvik::api {

namespace {

constexpr std::string_view serviceWebOrigin = "https://" ZELVIK_WEB_HOST;

constexpr std::string_view terminalAllowedOrigins[] = {
    "zelvik-app://localhost",  // the shell's pages
    "zelvik-view://localhost", // the web view's own pages
    serviceWebOrigin,
// Every user and container of this computer can serve pages at the addresses below.
#if ZELVIK_DEVELOPMENT_PAGES
    "http://localhost:3001",
#endif
#ifdef _WIN32
    // Web views on Windows show custom schemes like this.
    "http://zelvik-app.localhost",
    "https://zelvik-app.localhost",
    "http://zelvik-view.localhost",
    "https://zelvik-view.localhost",
#endif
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
    static std::vector<std::string> const patterns = [] {
        std::vector<std::string> hosts;
        for (auto const origin : terminalAllowedOrigins)
            hosts.emplace_back(origin.substr(origin.find("://") + 3));
        return hosts;
    }();
    return patterns;
}

} // namespace zelvik::api
