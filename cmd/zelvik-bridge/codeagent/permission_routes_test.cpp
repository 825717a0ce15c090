#include "codeagent/test_codeagent.h"

#include "net/http_server.h"
#include "testing/environment_variable.h"

#include <future>
#include <thread>

namespace zelvik::codeagent {
namespace {

using ::testing::HasSubstr;

// The tools of a stdio bridge against the daemon's routes.
struct PermissionRoutesTest : TestCodeAgent {
    PermissionRoutesTest()
    {
        EXPECT_TRUE(config.change([&](Config& settings) { settings.bridge_port = server->port(); }));
    }
    ~PermissionRoutesTest() override { server->shutdown(std::chrono::seconds(1)); }

    std::string tool(std::string const& name, json::Object const& arguments)
    {
        auto const result = permission.tools.call(forever, name, arguments);
        EXPECT_TRUE(result && *result);
        return std::string(result->value().find("content")->array()->at(0).textAt("text"));
    }

    permission::pendingPermission nextHeld(std::string const& run)
    {
        auto held = permission.broker.pendingFor(run);
        for (auto const limit = forever.withTimeout(std::chrono::seconds(10));
             held.empty() && limit.sleep(std::chrono::milliseconds(2));)
            held = permission.broker.pendingFor(run);
        return held.empty() ? permission::pendingPermission() : held[0];
    }

    std::unique_ptr<http::Server> const server = http::Server::listen(
        0, [this](http::Request& request, http::Reply& reply) { routes.serve(request, reply); }, silentLog())
                                                     .value();
    std::jthread const serving { [this] { (void)server->serve(); } };
};

TEST_F(PermissionRoutesTest, AToolIsAnsweredByTheRulesOfItsRun)
{
    auto const run = runs::TestRuns::makeRun({ .ID = "run-9",
        .Workspace = source,
        .State = "running",
        .ConversationID = 42,
        .Posture = "auto-accept-edits" });
    runs.codeAgents().put(run);
    testing::EnvironmentVariable const id("ZELVIK_RUN_ID", "run-9");

    // Claude Code sends the input as "input", and runs the tool with what it gets back.
    EXPECT_EQ(tool("request_permission", { { "tool_name", "Write" }, { "input", json::Object { { "path", "a" } } } }),
        R"({"behavior":"allow","updatedInput":{"path":"a"}})");
    EXPECT_THAT(tool("request_permission",
                    { { "tool_name", "Bash" }, { "input", json::Object { { "command", "git push" } } } }),
        HasSubstr(R"({"behavior":"deny","message":"The agent never pushes)"));

    auto asked = std::async(std::launch::async, [&] {
        return tool("ask_user", { { "question", "Which?" }, { "options", json::Array { "A", 7, "B" } } });
    });
    auto const held = nextHeld("run-9");
    EXPECT_EQ(held.Ask.SessionKey, "42");
    EXPECT_THAT(held.frame(), HasSubstr(R"("options":["A","B"])"));
    json::Object const decision { { "reqId", held.ReqID }, { "Verdict", "allow" }, { "Answer", " B " } };
    EXPECT_EQ(post("/code-agent/permission-decision", decision), R"(200 {"ok":true})");
    EXPECT_THAT(post("/code-agent/permission-decision", decision), HasSubstr("404 "));
    EXPECT_EQ(asked.get(), "B");
}

TEST_F(PermissionRoutesTest, WithoutARunOrAnOpenConversationNobodyCanBeAsked)
{
    testing::EnvironmentVariable const id("ZELVIK_RUN_ID", "");
    testing::EnvironmentVariable const conversation("ZELVIK_CONVERSATION_ID", "");
    EXPECT_THAT(tool("request_permission", { { "tool_name", "Write" } }), HasSubstr("No active Zelvik question UI"));
    EXPECT_THAT(tool("ask_user", { { "question", "Which?" } }), HasSubstr("proceed using your best judgement"));
    EXPECT_TRUE(config.change([](Config& settings) { settings.bridge_port = 0; }));
    EXPECT_THAT(tool("request_permission", { { "tool_name", "Write" } }), HasSubstr("permission broker unavailable"));
}

} // namespace
} // namespace zelvik::codeagent
