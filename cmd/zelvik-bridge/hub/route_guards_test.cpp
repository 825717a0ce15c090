#include "hub/daemon.h"
#include "hub/test_bridge.h"

#include <set>

namespace zelvik {
namespace {

using Kind = api::Guard::Kind;
using RouteGuards = testing::TestBridge;

int statusOf(http::Handler const& daemon, std::string const& method, std::string const& path,
    std::string_view header = "Host", std::string value = "127.0.0.1")
{
    http::Request request(method, path, "{}");
    request.headers.set(header, std::move(value));
    http::RecordedReply reply;
    daemon(request, reply);
    return reply.status();
}

TEST_F(RouteGuards, EveryRouteRefusesCallersThatItsGuardExcludes)
{
    api::RouteTable table;
    bridge.registerDaemonRoutes(table);
    auto const daemon = daemonHandler(bridge);

    std::set<std::string> paths;
    for (auto const& [path, guard, profile, handler] : table.rows()) {
        SCOPED_TRACE(path);
        EXPECT_TRUE(paths.insert(path).second) << "registered twice";
        for (char const* method : { "GET", "POST" })
            EXPECT_EQ(statusOf(daemon, method, path, "Origin", "https://evil.example"), 403);

        bool const internal = path.starts_with("/internal/");
        if (internal) {
            EXPECT_EQ(guard.kind(), Kind::Credential);
            EXPECT_EQ(statusOf(daemon, "POST", path, "Origin", "zelvik-app://localhost"), 403);
        } else {
            EXPECT_EQ(statusOf(daemon, "GET", path, "Host", "evil.example"), 403);
        }

        if (guard.kind() == Kind::ListedOrigin) {
            EXPECT_EQ(statusOf(daemon, "GET", path), 403);
            EXPECT_EQ(statusOf(daemon, "POST", path), 403);
        } else if (guard.kind() == Kind::Credential) {
            EXPECT_THAT(statusOf(daemon, "POST", path), ::testing::AnyOf(401, 403));
        }
    }
    EXPECT_THAT(paths, ::testing::IsSupersetOf({ "/auth", "/internal/shutdown", "/remote-host/access" }));
    EXPECT_FALSE(bridge.untilStop().ended());
}

TEST_F(RouteGuards, AHostedDaemonHasNoDesktopRoutesAndAcceptsAnyHost)
{
    Bridge hosted(foundation("hosted"));
    auto const daemon = daemonHandler(hosted);
    EXPECT_EQ(statusOf(daemon, "GET", "/health", "Host", "bridge.internal:8080"), 200);
    for (char const* path : { "/auth", "/capabilities", "/sync", "/internal/shutdown" })
        EXPECT_EQ(statusOf(daemon, "POST", path), 404) << path;
}

} // namespace
} // namespace zelvik
