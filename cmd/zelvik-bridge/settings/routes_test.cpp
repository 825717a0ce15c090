#include "settings/settings_routes.h"
#include "settings/status_routes.h"
#include "testing/cloud.h"
#include "testing/fake_adapter.h"
#include "testing/recorded_log.h"
#include "testing/temporary_home.h"

#include <gmock/gmock.h>

namespace zelvik::settings {
namespace {

using ::testing::HasSubstr;
using ::testing::StartsWith;

http::RecordedReply callHandler(
    http::Handler const& handler, std::string method, std::string path, std::string body = {})
{
    http::Request request(std::move(method), path, std::move(body));
    http::RecordedReply reply;
    handler(request, reply);
    return reply;
}

class SettingsTest : public ::testing::Test {
protected:
    SettingsTest()
    {
        settings.registerRoutes(routes);
        status.registerRoutes(routes);
    }

    std::string send(std::string method, std::string path, std::string body = {})
    {
        auto const reply = callHandler(serve, std::move(method), std::move(path), std::move(body));
        return fmt::format("{} {}", reply.status(), reply.body);
    }

    testing::TemporaryHome home;
    ConfigStore config {
        home / "config.json",
        { .api_base = "http://127.0.0.1:1/a", .tenant_id = 1, .user_id = 2, .local_data_dir = (home / "data").string() }
    };
    DeviceState device { home / "device.json", { .InstallID = "id-1" } };
    testing::RecordedLog log;
    runtime::localAIRuntimeRegistry registry { log };
    int signIns = 0;
    int refreshes = 0;
    launch::ToolLauncher launcher { log, launch::Environment({}) };
    SettingsRoutes settings { config, device, launcher, log,
        { .onSignedIn = [this] { ++signIns; },
            .refreshProviders = [this]() -> Result<> { return ++refreshes, Result<>(); } } };
    StatusRoutes status { { "1.0", "abc", "now" }, "desktop", config, device, registry, log };
    api::RouteTable routes;
    http::Handler serve = [this](http::Request& request, http::Reply& reply) { routes.serve(request, reply); };
};

TEST_F(SettingsTest, SignInKeepsOmittedValuesAndDetectsAnAccountChange)
{
    struct {
        char const* body;
        char const* response;
        int refreshes;
        int signIns;
    } const cases[] = {
        { R"({"access_token":"t"} trailing)", "200 {\"ok\":true,\"tenant_id\":1}\n", 0, 1 },
        { R"({"access_token":"","tenant_id":1,"api_base":""})", "200 {\"ok\":true,\"tenant_id\":1}\n", 0, 2 },
        { R"({"tenant_id":5})", "200 {\"ok\":true,\"tenant_id\":5}\n", 1, 3 },
        { R"({"api_base":"http://127.0.0.1:1/b"})", "200 {\"ok\":true,\"tenant_id\":5}\n", 2, 4 },
        { R"({"api_base":"http://127.0.0.1:1/b//"})", "200 {\"ok\":true,\"tenant_id\":5}\n", 2, 5 },
        { R"({"tenant_id":"5"})", "400 bad JSON: \"tenant_id\": expected a number\n", 2, 5 },
        { "", "400 bad JSON: unexpected end of JSON input\n", 2, 5 },
    };
    for (auto const& [body, expected, refreshed, signedIn] : cases) {
        EXPECT_EQ(send("POST", "/auth", body), expected);
        EXPECT_EQ(refreshes, refreshed) << body;
        EXPECT_EQ(signIns, signedIn) << body;
    }
    auto const stored = config.snapshot();
    EXPECT_EQ(stored.access_token, "t");
    EXPECT_EQ(stored.api_base, "http://127.0.0.1:1/b//") << "as given";
    EXPECT_EQ(send("GET", "/auth"), "405 method not allowed\n");
}

TEST_F(SettingsTest, ARefusedSignInDoesNotReplaceTheStoredOne)
{
    testing::Cloud cloud;
    auto const signIn = [&](std::string const& address, std::string const& token) {
        return send("POST", "/auth", json::encode(json::Object { { "api_base", address }, { "access_token", token } }));
    };
    EXPECT_THAT(signIn("http://127.0.0.1:1", "offline"), StartsWith("200 ")) << "nobody can be asked";
    EXPECT_THAT(signIn(cloud.base(), cloud.token), StartsWith("200 "));
    auto const accepted = config.snapshot();
    int const noticed = signIns;

    EXPECT_THAT(signIn(cloud.base(), "mistyped"), HasSubstr("HTTP 401"));
    EXPECT_THAT(signIn("http://127.0.0.1:1", cloud.token), StartsWith("502 fetch spaces: ")) << "a mistyped address";
    EXPECT_EQ(json::encode(config.snapshot()), json::encode(accepted));
    EXPECT_EQ(signIns, noticed);
}

TEST_F(SettingsTest, ACloudThatDoesNotRefuseASignInNeedNotAcceptIt)
{
    testing::Cloud cloud;
    testing::Cloud::Script const answers[] = {
        { .status = 404 },
        { .status = 500 },
        { .body = "<html>" },
        { .sent = testing::Cloud::Script::Nothing },
    };
    for (auto const& answer : answers) {
        cloud.script("/document-space/datatable", answer);
        EXPECT_THAT(send("POST", "/auth",
                        json::encode(json::Object { { "api_base", cloud.base() }, { "access_token", "new" } })),
            StartsWith("200 "))
            << answer.status;
    }
}

TEST_F(SettingsTest, StoresSettingsAndReturnsTheStoredValues)
{
    struct {
        char const* method;
        char const* path;
        char const* body;
        char const* response;
    } const cases[] = {
        { "PUT", "/config/web-access", R"({"allow":true})", "200 {\"allow\":true}\n" },
        { "GET", "/config/web-access", "", "200 {\"allow\":true}\n" },
        { "POST", "/config/web-access", "{}", "200 {\"allow\":false}\n" },
        { "DELETE", "/config/web-access", "", "405 method not allowed\n" },
        { "PUT", "/config/preferred-backend", R"({"provider":" p ","model":"m"})",
            "200 {\"model\":\"m\",\"provider\":\" p \"}\n" },
        { "PUT", "/config/preferred-backend", R"({"model":"m"})", "200 {\"model\":\"\",\"provider\":\"\"}\n" },
        { "PUT", "/config/dev-environment", R"({"target":" host ","projectRoot":"/src "})",
            "200 "
            "{\"claudePath\":\"\",\"codexPath\":\"\",\"cursorPath\":\"\",\"distro\":\"\",\"opencodePath\":\"\",\"os\":"
            "\"windows\","
            "\"projectRoot\":\"/src\",\"target\":\"host\",\"wslDistros\":[]}\n" },
        { "PUT", "/config/dev-environment", R"({"target":"Host","projectRoot":"/src"})",
            "200 "
            "{\"claudePath\":\"\",\"codexPath\":\"\",\"cursorPath\":\"\",\"distro\":\"\",\"opencodePath\":\"\",\"os\":"
            "\"windows\","
            "\"projectRoot\":\"\",\"target\":\"\",\"wslDistros\":[]}\n" },
    };
    for (auto const& [method, path, body, expected] : cases)
        EXPECT_EQ(send(method, path, body), expected);
    EXPECT_EQ(refreshes, 2) << "changing the environment refreshes the providers";

    send("PUT", "/config/dev-environment", R"({"target":"wsl","distro":"Debian"})");
    EXPECT_EQ(launcher.currentDevEnv(), (DevEnvironment { .Target = "wsl", .Distro = "Debian" }));
}

TEST_F(SettingsTest, AFailedSaveIsReportedAndTheValueStaysInMemory)
{
    ASSERT_TRUE(removeAll(home / "config.json"));
    std::filesystem::create_directories(home / "config.json" / "in the way");
    EXPECT_TRUE(send("PUT", "/config/web-access", R"({"allow":true})").starts_with("500 save: "));
    EXPECT_TRUE(config.snapshot().allow_web_access);
}

TEST_F(SettingsTest, ReportsVersionIdentityAndCapabilities)
{
    EXPECT_EQ(send("POST", "/health"), "200 {\"ok\":true,\"version\":\"1.0\"}\n");
    auto const info = *json::decode(callHandler(serve, "GET", "/info").body);
    EXPECT_EQ(info.textAt("name"), "zelvik-bridge");
    EXPECT_EQ(info.textAt("install_id"), "id-1");
    EXPECT_EQ(info.find("has_auth")->boolean(), false);
    EXPECT_EQ(info.object()->size(), 15u);
    EXPECT_EQ(send("GET", "/account"), "200 {\"api_base\":\"http://127.0.0.1:1/a\",\"tenant_id\":1,\"user_id\":2}\n");
    EXPECT_TRUE(std::filesystem::is_directory(home / "data")) << "DBPath() creates the data folder";
    EXPECT_EQ(send("POST", "/capabilities"), "405 {\"error\":\"GET only\"}\n");
    EXPECT_EQ(
        callHandler(serve, "GET", "/capabilities").body, callHandler(serve, "GET", "/code-agent/capabilities").body);
}

TEST_F(SettingsTest, LogsProviderHealthOnlyWhenItChanges)
{
    EXPECT_EQ(send("GET", "/health/providers"),
        "200 "
        "{\"available\":true,\"configured\":0,\"ready\":0,\"degraded\":true,\"hasReadyProvider\":false,\"providers\":[]"
        "}\n");
    auto instance = testing::sampleProviderInstance("codex");
    auto const adapter = std::make_shared<testing::FakeAdapter>(instance);
    ASSERT_TRUE(registry.Register(Context::background(), adapter));
    EXPECT_EQ(send("GET", "/health/providers"),
        "200 "
        "{\"available\":true,\"configured\":1,\"ready\":1,\"degraded\":false,\"hasReadyProvider\":true,\"providers\":"
        "[{\"instanceId\":\"codex\",\"provider\":\"fake\",\"adapterId\":\"fake\",\"transport\":\"local-cli\","
        "\"location\":\"desktop\",\"state\":\"ready\",\"version\":\"1.0.0\",\"models\":1}]}\n");
    instance.Health.State = "unavailable";
    instance.Health.Message = "signed out";
    adapter->setInstance(instance);
    (void)send("GET", "/health/providers");
    (void)send("GET", "/health/providers");
    EXPECT_EQ(log.take(),
        (std::vector<std::string> {
            "provider health: every provider is ready", "provider health: codex is unavailable: signed out" }));
}

} // namespace
} // namespace zelvik::settings
