#include "api/origins.h"

#include "lib/bridgeprotocol/service_hosts.h"
#include "platform/peer_user.h"

#include <gtest/gtest.h>

namespace zelvik::api {
namespace {

TEST(Origins, EachRuleAllowsOnlyItsOrigins)
{
    struct Case {
        std::string_view origin;
        bool terminal;
        bool permission;
        bool setup;
    };
    bool const isPort80Free = !hasServer(80);
    bool const isPort443Free = !hasServer(443);
    Case const cases[] = {
        { "", true, false, false },
        { "  ", true, false, false },
        { "zelvik-app://localhost", true, true, true },
        { "  ZELVIK-View://LOCALHOST ", true, true, true },
        { "http://localhost:3001", ZELVIK_DEVELOPMENT_PAGES, ZELVIK_DEVELOPMENT_PAGES, ZELVIK_DEVELOPMENT_PAGES },
        { "https://" ZELVIK_WEB_HOST, true, true, false },
        { "http://" ZELVIK_WEB_HOST, false, false, false },
        { "http://zelvik-app.localhost", isPort80Free, isPort80Free, isPort80Free },
        { "https://zelvik-view.localhost", isPort443Free, isPort443Free, isPort443Free },
        { "http://zelvik-app.localhost:8080", false, false, false },
        { "zelvik-app://localhost/", false, false, false },
        { "zelvik-app://localhost:80", false, false, false },
        { "zelvik-app://localhost.evil.example", false, false, false },
        { "http://localhost", false, false, false },
        { "null", false, false, false },
    };
    for (auto const& [origin, terminal, permission, setup] : cases) {
        EXPECT_EQ(terminalOriginAllowed(origin), terminal) << origin;
        EXPECT_EQ(permissionOriginAllowed(origin), permission) << origin;
        EXPECT_EQ(desktopSetupOriginAllowed(origin), setup) << origin;
    }
}

// Only root can listen on these ports, on most computers.
TEST(Origins, AHostOfThisComputerIsRefusedWhileItsPortHasAServer)
{
    for (std::string const scheme : { "http", "https" }) {
        auto const other = scheme == "http" ? "https" : "http";
        {
            auto const server = Listener::open(scheme == "http" ? 80 : 443);
            if (!server)
                GTEST_SKIP() << server.error().text();
            for (std::string const host : { "://zelvik-app.localhost", "://zelvik-view.localhost" }) {
                EXPECT_FALSE(terminalOriginAllowed(scheme + host));
                EXPECT_FALSE(permissionOriginAllowed(scheme + host));
                EXPECT_FALSE(desktopSetupOriginAllowed(scheme + host));
                EXPECT_TRUE(permissionOriginAllowed(other + host));
            }
            EXPECT_TRUE(permissionOriginAllowed("zelvik-app://localhost"));
            EXPECT_TRUE(permissionOriginAllowed("https://" ZELVIK_WEB_HOST));
        }
        EXPECT_TRUE(permissionOriginAllowed(scheme + "://zelvik-app.localhost"));
    }
}

} // namespace
} // namespace zelvik::api
