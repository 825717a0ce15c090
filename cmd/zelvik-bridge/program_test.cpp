// End-to-end tests of the real program, in stdio mode and as a daemon.

#include "base/queue.h"
#include "core/config_file.h"
#include "core/device_state.h"
#include "net/http_client.h"
#include "platform/child_process.h"
#include "platform/socket.h"
#include "test_program.h"
#include "testing/cloud.h"
#include "testing/foreign_server.h"
#include "testing/other_user.h"
#include "testing/sample_workspace.h"
#include "testing/temporary_home.h"

#include <csignal>
#include <fstream>
#include <gmock/gmock.h>
#include <thread>

namespace zelvik {
namespace {

using namespace std::chrono_literals;
using ::testing::AllOf;
using testing::Daemon;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::Not;
using testing::Program;
using ::testing::StartsWith;

// Reads until the given text has arrived or the connection ends.
std::string readUntil(Socket& socket, std::string_view marker)
{
    auto const timeout = Context::background().withTimeout(30s);
    std::string received;
    char buffer[1024];
    while (received.find(marker) == received.npos) {
        auto const size = socket.read(buffer, sizeof buffer, timeout).value_or(0);
        if (size == 0)
            break;
        received.append(buffer, size);
    }
    return received;
}

TEST_F(Program, VersionAndFlagErrorsCreateNoFiles)
{
    auto const version = runToEnd({ "--version" });
    EXPECT_THAT(version.out, StartsWith("zelvik-bridge 1."));
    EXPECT_TRUE(std::filesystem::is_empty(home.path()));

    struct {
        std::vector<std::string> arguments;
        int status;
        char const* message;
    } const cases[] = {
        { { "--runtime", "cloud", "--version" }, 1, "unknown runtime: \"cloud\" (expected desktop or hosted)\n" },
        { { "--runtime=" }, 1, "unknown runtime: \"\" (expected desktop or hosted)\n" },
        { { "--mcp-context", "x", "--mode", "STDIO" }, 1, "mcp-context is available in stdio mode only\n" },
        { { "--mcp-context", "/none" }, 1, "no such file or directory\n" },
        { { "--nonsense" }, 2, "Print version and exit\n" },
    };
    for (auto const& [arguments, status, message] : cases) {
        auto const output = runToEnd(arguments);
        EXPECT_EQ(output.exit.status, status);
        EXPECT_THAT(output.err, EndsWith(message));
        EXPECT_TRUE(std::filesystem::is_empty(home.path()));
    }
}

TEST_F(Program, ServesAnAssistantAndKeepsItsFilesPrivate)
{
    auto const served = runToEnd({}, "{\"jsonrpc\":\"2.0\",\"id\":1,\"method\":\"shutdown\"}\n");
    EXPECT_EQ(served.exit.status, 0);
    EXPECT_EQ(served.out, "{\"jsonrpc\":\"2.0\",\"id\":1,\"result\":{}}\n") << "only protocol messages";
    EXPECT_THAT(served.err, HasSubstr("stdin closed - exiting"));

    using std::filesystem::perms;
    for (auto const& file : { configPath, data / "device.json", data / "device.key", data / "remote_host.key",
             data / "logs/zelvik-bridge-tools.log" })
        EXPECT_EQ(std::filesystem::status(file).permissions(), perms(0600)) << file;
    for (auto const& folder : { configPath.parent_path(), data, data / "logs" })
        EXPECT_EQ(std::filesystem::status(folder).permissions(), perms(0700)) << folder;

    auto const before = readFile(configPath).value();
    EXPECT_EQ(before,
        fmt::format(
            "{{\n  \"api_base\": \"http://localhost:9090/api\",\n  \"shutdown_token\": \"{}\",\n  \"local_data_dir\": "
            "\"{}\"\n}}",
            config().shutdown_token, data.string()));
    auto const time = std::filesystem::last_write_time(configPath);
    EXPECT_EQ(runToEnd({}).exit.status, 0);
    EXPECT_EQ(std::filesystem::last_write_time(configPath), time) << "a complete file is not written again";
}

TEST_F(Program, CreatesItsFilesBeforeCheckingTheMode)
{
    auto const wrong = runToEnd({ "--mode", "Daemon" });
    EXPECT_EQ(wrong.exit.status, 1);
    EXPECT_THAT(wrong.err, EndsWith("unknown mode: \"Daemon\" (expected stdio or daemon)\n"));
    EXPECT_TRUE(std::filesystem::exists(data / "cache.db"));
    EXPECT_TRUE(std::filesystem::exists(data / "logs/zelvik-bridge.log"));

    auto const hosted = runToEnd({ "--runtime", " HOSTED " });
    EXPECT_EQ(hosted.exit.status, 1);
    EXPECT_THAT(hosted.err, EndsWith("stdio mode is unavailable in the hosted runtime\n"));
}

TEST_F(Program, WritesNothingToTheWorkingFolderWithoutADataFolder)
{
    testing::TemporaryHome const elsewhere;
    auto withoutHome = command({ "--config", configPath });
    withoutHome.environment.push_back("HOME=");
    withoutHome.folder = elsewhere.path();
    auto const output = run(Context::background().withTimeout(30s), withoutHome).value();
    EXPECT_EQ(output.exit.status, 1);
    EXPECT_THAT(output.err, EndsWith(" config: HOME is not set\n"));
    EXPECT_TRUE(std::filesystem::is_empty(elsewhere.path()));

    auto withRelativeFolder = command({});
    withRelativeFolder.folder = elsewhere.path();
    ASSERT_TRUE(makeFolder(configPath.parent_path(), Access::Private));
    ASSERT_TRUE(replaceFile(configPath, R"({"local_data_dir": "data"})", Access::Private));
    auto const refused = run(Context::background().withTimeout(30s), withRelativeFolder).value();
    EXPECT_EQ(refused.exit.status, 1);
    EXPECT_THAT(refused.err,
        EndsWith(fmt::format(
            " config: local_data_dir in {} must be an absolute path, not \"data\"\n", configPath.native())));
    EXPECT_TRUE(std::filesystem::is_empty(elsewhere.path()));
}

TEST_F(Program, AnIdleStdioBridgeExitsOnASignal)
{
    Queue<int> ready(1);
    auto const bridge = ChildProcess::start(command({}), { .onErrorLine = [&](std::string_view line) {
        if (line.find("awaiting initialize") != line.npos)
            (void)ready.tryPush(1);
    } }).value();
    ASSERT_TRUE(ready.pop(Context::background().withTimeout(30s)));
    bridge->terminate();
    EXPECT_EQ(bridge->wait(Context::background().withTimeout(30s)).value().status, 0);
}

TEST_F(Program, RunsAsADaemonUntilTheShutdownRequest)
{
    Daemon daemon(command({ "--mode", "daemon" }));
    ASSERT_NE(daemon.url(), "");
    auto const stored = config();
    EXPECT_THAT(daemon.url(), EndsWith(fmt::format(":{}", stored.bridge_port)));
    EXPECT_EQ(json::decode(daemon.send("GET", "/info").body)->textAt("name"), "zelvik-bridge");
    EXPECT_EQ(daemon.send("GET", "/video-studio/chat").status, 501);

    auto const second = runToEnd({ "--mode", "daemon", "--port", std::to_string(stored.bridge_port) });
    EXPECT_EQ(second.exit.status, 1);
    EXPECT_THAT(second.err, HasSubstr("daemon: listen: "));
    EXPECT_EQ(config().bridge_port, stored.bridge_port) << "the failed start does not change the stored port";

    auto const stop = [&](std::string method, std::string authorization) {
        http::Headers headers;
        headers.set("Authorization", std::move(authorization));
        return daemon.send(std::move(method), "/internal/shutdown", {}, headers);
    };
    EXPECT_EQ(stop("POST", "bearer " + stored.shutdown_token).status, 403);
    EXPECT_EQ(stop("POST", "Bearer x").status, 403);
    EXPECT_EQ(stop("GET", "Bearer " + stored.shutdown_token).status, 405);
    auto const stopped = stop("POST", "Bearer " + stored.shutdown_token);
    EXPECT_EQ(stopped.status, 202);
    EXPECT_EQ(stopped.body, "{\"ok\":true}\n");
    EXPECT_EQ(daemon.waitForExit(), 0);
}

// The line that calls an MCP tool over standard input.
std::string call(std::string_view tool, json::Object arguments)
{
    json::Object const parameters { { "name", tool }, { "arguments", std::move(arguments) } };
    return json::encode(
               json::Object { { "jsonrpc", "2.0" }, { "id", 2 }, { "method", "tools/call" }, { "params", parameters } })
        + "\n";
}

TEST_F(Program, SyncedDocumentsAreSearchableOfflineOverStdio)
{
    {
        auto const workspace = testing::readSampleWorkspace().value();
        testing::Cloud cloud(workspace);
        Daemon daemon(command({ "--mode", "daemon" }));
        json::Object const account { { "api_base", cloud.base() }, { "access_token", cloud.token },
            { "tenant_id", workspace.tenantId } };
        ASSERT_EQ(daemon.send("POST", "/auth", json::encode(account)).status, 200);
        ASSERT_EQ(daemon.send("POST", "/sync").status, 200);

        std::string const initialize = R"({"jsonrpc":"2.0","id":1,"method":"initialize"})"
                                       "\n";
        auto const online = runToEnd({}, initialize + call("load_skill", { { "name", "invitation" } }));
        EXPECT_THAT(online.out, HasSubstr("Look up the date, time and place"));
    }
    EXPECT_THAT(runToEnd({}, call("zelvik_search", { { "query", "tomatoes" } })).out, HasSubstr("Watering rota"));
}

TEST_F(Program, AnAssistantNoticesTheSignInWhileItRuns)
{
    auto const workspace = testing::readSampleWorkspace().value();
    testing::Cloud cloud(workspace);
    Queue<std::string> responses(1);
    auto const assistant = ChildProcess::start(command({}), { .onOutputLine = [&](std::string_view line) {
        (void)responses.tryPush(std::string(line));
    } }).value();
    auto const ask = [&](std::string const& request) {
        EXPECT_TRUE(assistant->write(request));
        return responses.pop(Context::background().withTimeout(30s)).value_or("");
    };
    auto const search = call("zelvik_search", { { "query", "tomatoes" } });
    EXPECT_THAT(ask(search), HasSubstr("The user is not signed in to Zelvik on this computer"));

    Daemon daemon(command({ "--mode", "daemon" }));
    auto const signIn = [&](std::string const& token) {
        json::Object const account { { "api_base", cloud.base() }, { "access_token", token },
            { "tenant_id", workspace.tenantId } };
        return daemon.send("POST", "/auth", json::encode(account));
    };
    ASSERT_EQ(signIn(cloud.token).status, 200);
    ASSERT_EQ(daemon.send("POST", "/sync").status, 200);
    EXPECT_THAT(ask(search), AllOf(HasSubstr("Watering rota"), Not(HasSubstr("not signed in"))));

    // A refused sign-in leaves the one that works.
    auto const refused = signIn("mistyped");
    EXPECT_EQ(refused.status, 502);
    EXPECT_THAT(refused.body, StartsWith("the cloud refused this sign-in"));
    EXPECT_EQ(daemon.send("POST", "/sync").status, 200);
}

TEST_F(Program, ARequestInFlightStillHasTheCacheAfterASignal)
{
    Daemon daemon(command({ "--mode", "daemon" }));
    ASSERT_EQ(daemon.send("POST", "/auth", R"({"tenant_id":1})").status, 200);
    std::string_view const call
        = R"({"jsonrpc":"2.0","id":1,"method":"tools/call","params":{"name":"zelvik_list_spaces"}})";
    auto client = connect().value();
    ASSERT_TRUE(client.write({ "POST /mcp/messages HTTP/1.1\r\nHost: localhost\r\nExpect: 100-continue\r\n",
        fmt::format("Content-Length: {}\r\n\r\n", call.size()) }));
    ASSERT_THAT(readUntil(client, "\r\n\r\n"), StartsWith("HTTP/1.1 100")) << "its handler runs";

    daemon.process().terminate();
    auto const timeout = Context::background().withTimeout(30s);
    while (connect())
        ASSERT_TRUE(timeout.sleep(5ms)) << "the port stays open";
    EXPECT_FALSE(daemon.process().wait(timeout.withTimeout(100ms))) << "it waits for the request";

    ASSERT_TRUE(client.write({ call }));
    EXPECT_THAT(readUntil(client, "}\n"), HasSubstr("Spaces:"));
    EXPECT_EQ(daemon.waitForExit(), 0);
}

TEST_F(Program, PagesCannotReachInternalRoutesWithEncodedPaths)
{
    Daemon daemon(command({ "--mode", "daemon" }));
    for (std::string_view const path : { "/internal/shutdown", "/%69nternal/shutdown", "/internal%2Fshutdown" }) {
        auto client = connect().value();
        auto const head = fmt::format("POST {} HTTP/1.1\r\nHost: localhost\r\nConnection: close\r\n", path);
        ASSERT_TRUE(client.write({ head, "Origin: zelvik-app://localhost\r\n\r\n" }));
        EXPECT_THAT(readUntil(client, "forbidden\n"), EndsWith("\r\n\r\nforbidden\n")) << path;
    }
}

TEST_F(Program, HostedDaemonsHaveOnlyTheSharedRoutes)
{
    Daemon daemon(command({ "--mode", "daemon", "--runtime", "hosted" }));
    EXPECT_EQ(daemon.send("GET", "/health").status, 200);
    for (char const* path : { "/auth", "/capabilities", "/sync", "/internal/shutdown", "/mcp/messages" })
        EXPECT_EQ(daemon.send("POST", path).status, 404) << path;
    daemon.process().terminate();
    EXPECT_EQ(daemon.waitForExit(), 0);
}

TEST_F(Program, OnlyADesktopDaemonRefusesOtherUsers)
{
    if (geteuid() != 0)
        GTEST_SKIP() << "requires root";
    for (std::string const runtime : { "desktop", "hosted" }) {
        Daemon daemon(command({ "--mode", "daemon", "--runtime", runtime }));
        int const port = std::stoi(daemon.url().substr(daemon.url().rfind(':') + 1));
        auto socket = testing::connectAs(testing::otherUser, port).value();
        ASSERT_TRUE(socket.write({ "GET /health HTTP/1.1\r\nHost: localhost\r\n\r\n" }));
        EXPECT_THAT(readUntil(socket, "\r\n"), StartsWith(runtime == "desktop" ? "HTTP/1.1 403" : "HTTP/1.1 200"));
        EXPECT_EQ(daemon.send("GET", "/health").status, 200);
    }
}

// After the daemon has exited, its port is still in the configuration.
TEST_F(Program, AnotherUserOnTheDaemonsPortCanAllowNothing)
{
    if (geteuid() != 0)
        GTEST_SKIP() << "requires root";
    testing::ForeignServer foreign(R"({"verdict":"allow"})");
    ASSERT_EQ(runToEnd({}).exit.status, 0);
    auto daemon = config();
    daemon.bridge_port = foreign.port();
    ASSERT_TRUE(replaceFile(configPath, json::encode(daemon), Access::Private));

    json::Object const command { { "command", "rm -r ~" } };
    auto const asked = runToEnd({}, call("request_permission", { { "tool_name", "Bash" }, { "input", command } }));
    EXPECT_THAT(asked.out, HasSubstr(R"({\"behavior\":\"deny\",\"message\":\"permission broker unreachable\"})"));
    EXPECT_TRUE(foreign.requests.take().empty());
}

TEST_F(Program, RefusesJsonThatWouldExhaustMemory)
{
    Daemon daemon(command({ "--mode", "daemon" }));
    std::string values = R"({"params":[0)";
    for (std::size_t i = 0; i < json::requestValueLimit; ++i)
        values += ",0";
    for (char const* path : { "/mcp/messages", "/auth" }) {
        auto const response = daemon.send("POST", path, values + "]}");
        EXPECT_EQ(response.status, 400) << path;
        EXPECT_TRUE(response.body.contains("too many JSON values")) << response.body;
    }
    EXPECT_EQ(daemon.send("POST", "/internal/builder-event", values + "]}").status, 400);

    // Long input is not sent back, where escaping would multiply it.
    std::string const text = '"' + std::string(1 << 20, '<') + '"';
    for (auto const& message : { R"({"method":"shutdown","id":)" + text + "}", R"({"id":1,"method":)" + text + "}",
             R"({"id":1,"method":"tools/call","params":{"name":)" + text + "}}",
             R"({"id":1,"method":"prompts/get","params":{"name":)" + text + "}}" }) {
        auto const response = daemon.send("POST", "/mcp/messages", message);
        EXPECT_THAT(response.body, StartsWith(R"({"jsonrpc")"));
        EXPECT_LT(response.body.size(), 10'000) << message.substr(0, 50);
    }
}

TEST_F(Program, BridgesThatStartTogetherShareOneIdentity)
{
    std::mutex mutex;
    std::vector<std::string> identities;
    {
        std::vector<std::jthread> starts;
        for (int i = 0; i < 6; ++i) {
            starts.emplace_back([&] {
                Daemon daemon(command({ "--mode", "daemon" }));
                auto identity
                    = daemon.send("GET", "/device/pubkey").body + daemon.send("GET", "/remote-host/identity").body;
                daemon.process().terminate();
                EXPECT_EQ(daemon.waitForExit(), 0);
                std::lock_guard lock(mutex);
                identities.push_back(std::move(identity));
            });
        }
    }
    EXPECT_THAT(identities, ::testing::Each(identities.front()));
    EXPECT_THAT(identities.front(), HasSubstr("signing_public_key"));
}

TEST_F(Program, SurvivesBeingKilledWhileItSaves)
{
    for (int round = 0; round < 5; ++round) {
        Daemon daemon(command({ "--mode", "daemon" }));
        std::atomic<int> saved = 0;
        std::jthread const busy([&](std::stop_token const& stop) {
            while (!stop.stop_requested()) {
                if (daemon.send("POST", "/auth", fmt::format(R"({{"tenant_id":{}}})", saved + 1)).status == 200) {
                    ++saved;
                    saved.notify_one();
                }
            }
        });
        for (int seen = 0; seen < 5; seen = saved)
            saved.wait(seen);
        daemon.process().kill();
        (void)daemon.waitForExit();
        EXPECT_GT(config().tenant_id, 0u) << "the file is complete and has one of the saved values";
    }
}

TEST_F(Program, RefusesFilesItCannotRead)
{
    ASSERT_EQ(runToEnd({}).exit.status, 0);
    struct {
        Path file;
        char const* content;
        char const* message;
    } const cases[] = {
        { data / "device.key", "short",
            "warning: device sealing key unavailable (OpenRouter CLI key delivery disabled): "
            "sealedbox: private key must be 32 bytes, got 5\n" },
        { data / "cache.db", "this is no database, however long it is", "open db: " },
        { data / "device.json", "{", "device state: parse device state: " },
        { configPath, "{\"tenant_id\":\"x\"}", "config: parse config: " },
    };
    for (auto const& [file, content, message] : cases) {
        std::ofstream(file) << content;
        auto const output = runToEnd({});
        EXPECT_THAT(output.err, HasSubstr(message));
        EXPECT_EQ(output.exit.status, file.extension() == ".key" ? 0 : 1);
        EXPECT_EQ(readFile(file).value(), content) << "the file is unchanged";
    }
}

} // namespace
} // namespace zelvik
