// The whole way: a stdio bridge's tools, the daemon's routes, and the page that decides.
#include "permission/permission.h"

#include "base/text.h"
#include "net/http_server.h"
#include "testing/environment_variable.h"
#include "testing/error_text.h"
#include "testing/recorded_log.h"
#include "testing/temporary_home.h"

#include <future>
#include <gmock/gmock.h>
#include <thread>

namespace zelvik::permission {
namespace {

using namespace std::chrono_literals;
using json::Array;
using json::Object;

struct PermissionLoopback : ::testing::Test {
    PermissionLoopback()
    {
        permission.registerRoutes(routes);
        (void)config.change([&](Config& settings) { settings.bridge_port = server->port(); });
    }
    ~PermissionLoopback() override
    {
        server->shutdown(0s);
        owner.cancel();
    }

    std::optional<PermissionRun> findRun(std::string_view id) const
    {
        return id == "run-1" ? std::optional(run) : std::nullopt;
    }

    // Calls a tool of the stdio bridge and returns its text.
    std::future<std::string> call(std::string name, Object arguments)
    {
        return std::async(std::launch::async, [=, this] {
            auto const result = *permission.tools.call(context, name, arguments);
            return result ? std::string(result->find("content")->array()->at(0).textAt("text")) : result.error().text();
        });
    }

    std::string held(std::string_view key = "run-1")
    {
        while (permission.broker.pendingFor(key).empty() && context.sleep(1ms)) { }
        return permission.broker.pendingFor(key).at(0).ReqID;
    }

    std::string decide(std::string method, std::string const& body)
    {
        http::Request request(std::move(method), "/code-agent/permission-decision", body);
        request.headers.set("Origin", "zelvik-app://localhost");
        http::RecordedReply reply;
        routes.serve(request, reply);
        return fmt::format("{} {}", reply.status(), text::trim(reply.body));
    }

    Context const context = Context::background().withTimeout(30s);
    testing::TemporaryHome const home;
    testing::EnvironmentVariable const runId { "ZELVIK_RUN_ID", " run-1 " };
    testing::EnvironmentVariable const conversation { "ZELVIK_CONVERSATION_ID", "" };
    PermissionRun run { .ID = "run-1", .Folder = "/w/t", .Posture = "ask", .ConversationID = 42 };
    ConfigStore config { home / "config.json", {} };
    std::unique_ptr<DB> const cache = OpenDB(home / "cache.db").value();
    generation::genRegistry generations;
    Cancellation owner { Context::background() };
    Tasks tasks { owner.context(), silentLog() };
    testing::RecordedLog diagnostics;
    Permission permission { config, *cache, generations, [this](std::string_view id) { return findRun(id); }, tasks,
        diagnostics };
    api::RouteTable routes;
    std::atomic<bool> broken = false;
    std::unique_ptr<http::Server> const server = http::Server::listen(
        0,
        [this](http::Request& request, http::Reply& reply) {
            broken ? reply.send(500, "") : routes.serve(request, reply);
        },
        silentLog())
                                                     .value();
    std::jthread const serving { [this] { (void)server->serve(); } };
};

TEST_F(PermissionLoopback, TheRunDecidesByItsPostureAndFolder)
{
    Object const read { { "tool_name", "Read" }, { "tool_input", Object { { "file_path", "/w/t/a" } } } };
    EXPECT_EQ(call("request_permission", read).get(), R"({"behavior":"allow","updatedInput":{"file_path":"/w/t/a"}})");
    EXPECT_THAT(diagnostics.take(),
        ::testing::ElementsAre(
            R"(permission_request kind="permission" run_correlated=true conversation_correlated=false )"
            "generation_found=false"));

    // Claude Code names the member differently.
    Object const push { { "tool_name", "Bash" }, { "input", Object { { "command", "git push" } } } };
    EXPECT_EQ(call("request_permission", push).get(),
        R"({"behavior":"deny","message":"The agent never pushes; promote via a reviewed pull request instead."})");
}

TEST_F(PermissionLoopback, ThePageDecidesWhatIsHeld)
{
    Object const command { { "tool_name", "Bash" }, { "input", Object { { "command", "make" } } } };
    auto replaced = call("request_permission", command);
    auto const request = held();
    EXPECT_EQ(permission.broker.pendingFor("run-1")[0].Ask.SessionKey, "42");
    EXPECT_EQ(decide("GET", ""), R"(405 {"error":"POST only"})");
    EXPECT_THAT(decide("POST", "{"), ::testing::StartsWith(R"(400 {"error":"bad JSON: )"));
    EXPECT_EQ(decide("POST", R"({"reqId":"x","verdict":"ask"})"), R"(400 {"error":"verdict must be allow or deny"})");
    auto const body = json::encode(Object { { "reqId", request }, { "verdict", " Allow " }, { "scope", "Once" },
        { "updatedInput", Object { { "command", "make test" } } } });
    EXPECT_EQ(decide("POST", body), R"(200 {"ok":true})");
    EXPECT_EQ(replaced.get(), R"({"behavior":"allow","updatedInput":{"command":"make test"}})");
    EXPECT_EQ(decide("POST", body),
        R"_(404 {"error":"no pending request with that id (it may have been answered, timed out, or the run stopped)"})_");

    auto denied = call("request_permission", command);
    decide("POST", json::encode(Object { { "reqId", held() }, { "verdict", "deny" } }));
    EXPECT_EQ(denied.get(), R"({"behavior":"deny","message":"Denied by the user."})");
}

TEST_F(PermissionLoopback, AsksTheUserAQuestion)
{
    constexpr auto noAnswer = "(the user did not provide an answer; proceed using your best judgement)";
    EXPECT_EQ(call("ask_user", { { "question", " " } }).get(), "question is required");
    for (auto const& [answer, result] : { std::pair(" Red ", "Red"), { " ", noAnswer } }) {
        auto asked = call("ask_user", { { "question", "Which colour?" }, { "options", Array { "Red", 5, "" } } });
        auto const request = held();
        EXPECT_THAT(permission.broker.pendingFor("run-1")[0].Ask.Options, ::testing::ElementsAre("Red", ""));
        decide("POST", json::encode(Object { { "reqId", request }, { "verdict", "allow" }, { "answer", answer } }));
        EXPECT_EQ(asked.get(), result);
    }
}

TEST_F(PermissionLoopback, AConversationWithoutARunHasNoFolder)
{
    testing::EnvironmentVariable const noRun("ZELVIK_RUN_ID", "gone");
    Object const write { { "tool_name", "Write" }, { "tool_input", Object { { "file_path", "a" } } } };
    EXPECT_EQ(call("request_permission", write).get(),
        R"({"behavior":"deny","message":"No active Zelvik question UI is attached to this request."})");

    testing::EnvironmentVariable const chat("ZELVIK_CONVERSATION_ID", "7");
    auto const generation = generations.registerGeneration("7", "", nullptr);
    auto answer = call("request_permission", write);
    held("7");
    EXPECT_EQ(
        permission.broker.pendingFor("7")[0].Reason, "Writing outside the isolated worktree needs your confirmation.");
    permission.broker.cancelGen("7");
    EXPECT_EQ(answer.get(), R"({"behavior":"deny","message":"Run stopped."})");
}

TEST_F(PermissionLoopback, GivesUpWhenTheAgentLeaves)
{
    Cancellation agent(context);
    auto answer = std::async(std::launch::async, [&] {
        return *permission.tools.call(agent.context(), "request_permission", { { "tool_name", "Deploy" } });
    });
    held();
    agent.cancel();
    EXPECT_TRUE(answer.get());
    while (!permission.broker.pendingFor("run-1").empty() && context.sleep(1ms)) { }
    EXPECT_TRUE(permission.broker.pendingFor("run-1").empty());
}

TEST_F(PermissionLoopback, DeniesWithoutADaemon)
{
    auto const message = [&] { return call("request_permission", { { "tool_name", "Read" } }).get(); };
    broken = true;
    EXPECT_EQ(message(), R"_({"behavior":"deny","message":"permission broker error (500)"})_");
    server->shutdown(0s);
    EXPECT_EQ(message(), R"({"behavior":"deny","message":"permission broker unreachable"})");
    (void)config.change([](Config& settings) { settings.bridge_port = 0; });
    EXPECT_EQ(message(), R"({"behavior":"deny","message":"permission broker unavailable"})");
}

} // namespace
} // namespace zelvik::permission
