#include "hub/daemon.h"
#include "hub/test_bridge.h"
#include "testing/environment_variable.h"
#include "testing/fake_model.h"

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
    EXPECT_EQ(reply.headers.get("Vary"), "Origin") << path;
    EXPECT_EQ(reply.headers.get("Cache-Control"), "no-store") << path;
    return reply.status();
}

bool allowsAnonymous(api::Guard const& guard, std::string const& method, std::string const& path)
{
    http::Request request(method, path, "{}");
    http::RecordedReply reply;
    return guard.allows(request, reply);
}

// These answer 404 unless the request names a running session, so a test of their own checks the pin.
std::map<std::string, std::pair<std::string, std::string>> const pinRoutes {
    { "/transcribe/session/", { "POST", "{0}/stop?pin={1}" } },
    { "/transcribe/ingest", { "GET", "?session={0}&pin={1}" } },
    { "/transcribe/events", { "GET", "?session={0}&pin={1}" } },
};

TEST_F(RouteGuards, EveryRouteRefusesCallersThatItsGuardExcludes)
{
    api::RouteTable table;
    bridge.registerDaemonRoutes(table);
    auto const daemon = daemonHandler(bridge);

    std::set<std::string> paths;
    for (auto const& [path, guard, profile, handler] : table.rows()) {
        SCOPED_TRACE(path);
        EXPECT_TRUE(paths.insert(path).second) << "registered twice";
        for (char const* method : { "GET", "POST" }) {
            EXPECT_EQ(statusOf(daemon, method, path, "Origin", "https://evil.example"), 403);
            for (char const* site : { "cross-site", "same-site" })
                EXPECT_EQ(statusOf(daemon, method, path, "Sec-Fetch-Site", site), 403) << "a page sent no origin";
        }

        bool const internal = path.starts_with("/internal/");
        if (internal) {
            EXPECT_EQ(guard.kind(), Kind::Credential);
            EXPECT_EQ(statusOf(daemon, "POST", path, "Origin", "zelvik-app://localhost"), 403);
        } else {
            EXPECT_EQ(statusOf(daemon, "GET", path, "Host", "evil.example"), 403);
        }

        if (guard.kind() != Kind::LocalClient) {
            EXPECT_FALSE(allowsAnonymous(guard, "GET", path));
            EXPECT_FALSE(allowsAnonymous(guard, "POST", path));
        }
        if (guard.kind() == Kind::ListedOrigin) {
            auto const statuses = { statusOf(daemon, "GET", path), statusOf(daemon, "POST", path) };
            EXPECT_THAT(statuses, ::testing::Contains(403));
            EXPECT_THAT(statuses, ::testing::Each(::testing::AnyOf(403, 405))) << "a route may check the method first";
        } else if (guard.kind() == Kind::Credential && !pinRoutes.contains(path)) {
            // The model gateway answers 404 unless the path names a provider and what it offers.
            auto const target = path.ends_with("/model-gateway/") ? path + "openai/v1/models" : path;
            EXPECT_THAT(statusOf(daemon, "POST", target), ::testing::AnyOf(401, 403));
        }
    }
    EXPECT_THAT(paths, ::testing::IsSupersetOf({ "/auth", "/internal/shutdown", "/remote-host/access" }));
    EXPECT_FALSE(bridge.untilStop().ended());
}

TEST_F(RouteGuards, PinRoutesRequireThePinOfASessionThatShutdownEnds)
{
    testing::EnvironmentVariable const engines("WHISPER_DIR", testing::fakeEnginesFolder());
    testing::FakeModel const model(home / "models/base.bin");
    Bridge recording(foundation("desktop"));
    api::RouteTable table;
    recording.registerDaemonRoutes(table);
    auto const fromPage = [](std::string method, std::string const& target, std::string body = {}) {
        http::Request request(std::move(method), target, std::move(body));
        request.headers.set("Origin", "zelvik-app://localhost");
        return request;
    };
    auto create = fromPage("POST", "/transcribe/session", R"({"Channels": ["mic"], "Model": "base"})");
    http::RecordedReply created;
    table.serve(create, created);
    ASSERT_EQ(created.status(), 200) << created.body;
    auto const session = json::decode(created.body).value();

    auto const expectGuards = [&](std::string_view pin, int refusal) { // 0: the guard lets it pass
        for (auto const& [path, call] : pinRoutes) {
            auto const row = std::ranges::find(table.rows(), path, &api::Route::path);
            ASSERT_NE(row, table.rows().end()) << path;
            auto request
                = fromPage(call.first, path + fmt::format(fmt::runtime(call.second), session.textAt("SessionID"), pin));
            http::RecordedReply reply;
            EXPECT_EQ(row->guard.allows(request, reply), refusal == 0) << path;
            EXPECT_EQ(reply.status(), refusal) << path;
        }
    };
    expectGuards("", 403);
    expectGuards(std::string(64, '0'), 403);
    expectGuards(session.textAt("Pin"), 0);

    http::Request activity("GET", "/activity", "");
    http::RecordedReply running;
    table.serve(activity, running);
    EXPECT_EQ(json::decode(running.body)->find("recording")->boolean(), true);

    EXPECT_EQ(model.runningServers(), 1);
    recording.Shutdown();
    expectGuards(session.textAt("Pin"), 404);
    EXPECT_EQ(model.runningServers(), 0);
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
