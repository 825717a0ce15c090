/*
 * Tests the process transport against small shell scripts that play the tool, so that writing,
 * matching and shutdown run over real pipes. One script echoes each line it gets, which shows a
 * test exactly what was written; others print fixed replies, rubbish or an endless flood. The
 * fixture's context ends after 20 seconds, so that a wait which uses it fails instead of hanging.
 */
#include "services/airuntime/rpc_process.h"

#include "base/text.h"

#include <future>
#include <gmock/gmock.h>

namespace zelvik::airuntime {
namespace {

using namespace std::chrono_literals;
using ::testing::HasSubstr;

// Sends every request back, first as the notification "echo", then as the request's result.
constexpr std::string_view echo = R"(
while read -r line; do
    id=$(printf %s "$line" | sed 's/.*"id":\([0-9]*\).*/\1/')
    printf '{"method":"echo","params":%s}{"id":%s,\n"result":%s}\n' "$line" "$id" "$line"
done)";

struct RPCProcessTest : ::testing::Test {
    std::unique_ptr<RPCTransport> start(std::string_view script)
    {
        // The callback uses the fixture's log and context, which outlive the transport that each
        // test keeps in a local variable.
        auto started = startManagedRPCProcess({ .program = "sh", .arguments = { "-c", std::string(script) } },
            [this](std::string_view line) { log.push(context, std::string(line)); });
        EXPECT_TRUE(started);
        return *std::move(started);
    }

    Context const context = Context::background().withTimeout(20s);
    Queue<std::string> log { 100 };
};

TEST_F(RPCProcessTest, MatchesRepliesAndQueuesEverythingElse)
{
    // The script breaks the line inside the reply object, so this also covers an object that spans
    // two lines and one that starts right behind another.
    auto const tool = start(echo);
    for (std::uint64_t call = 1; call <= 2; ++call) {
        auto const reply = tool->Call(context, "ping", json::Object { { "a", 1 } });
        ASSERT_TRUE(reply) << reply.error().text();
        EXPECT_EQ(
            reply->Result.text, fmt::format(R"({{"jsonrpc":"2.0","id":{},"method":"ping","params":{{"a":1}}}})", call));
        // Each request causes one notification ahead of its reply, so the first reply has 1
        // message before it and the second has 2.
        EXPECT_EQ(reply->MessagesBefore, call);
        EXPECT_EQ(tool->Messages().pop(context)->Method, "echo");
    }

    // No call has the id 0, so the echoed reply finds nobody. The notification ahead of it shows
    // what was written.
    ASSERT_TRUE(tool->Respond({ "0" }, json::Object {}));
    EXPECT_EQ(tool->Messages().pop(context)->Params.text, R"({"jsonrpc":"2.0","id":0,"result":{}})");
    ASSERT_TRUE(tool->RespondError({ R"("x")" }, { -32601, "unknown" }));
    EXPECT_EQ(tool->Messages().pop(context)->Params.text,
        R"({"jsonrpc":"2.0","id":"x","error":{"code":-32601,"message":"unknown"}})");
}

TEST_F(RPCProcessTest, ReportsTheToolsErrorAndIgnoresRepliesToNobody)
{
    auto const tool = start(R"(read -r line
        printf '{"method":"x"}{"id":"1","result":{}}{"id":7,"result":{}}{"id":1,"error":{"code":-5,"message":"no"}}'
        sleep 30)");
    // The string "1" and the number 7 match no pending call, so this one has to keep waiting until
    // the error with the number 1 arrives.
    auto const reply = tool->Call(context, "ping");
    ASSERT_FALSE(reply);
    EXPECT_TRUE(reply.error().is(errRPCRefused));
    EXPECT_EQ(reply.error().text(), "provider RPC -5: no");
    EXPECT_EQ(reply.error().code(), -5);
    // Only "x" counts. The two replies to nobody came earlier too, but they aren't messages.
    EXPECT_EQ(reply.error().detail<RPCReply>()->MessagesBefore, 1u);
    // The script sleeps by now and answers nothing, so only the deadline can end this call.
    EXPECT_TRUE(tool->Call(context.withTimeout(10ms), "ping").error().is(Cause::DeadlineExceeded));
}

TEST_F(RPCProcessTest, CallsFailOnceTheToolHasEndedOrWritesRubbish)
{
    // The first two scripts stay alive after their output, so there it is the undecodable text
    // that ends the calls: a method that is a number, and a line that isn't JSON. The third simply
    // exits.
    for (auto const* script : { "read -r line; echo '{\"id\":1,\"method\":2}'; sleep 30",
             "read -r line; echo 'Error: not signed in'; sleep 30", "read -r line; echo bye >&2" }) {
        SCOPED_TRACE(script);
        auto const tool = start(script);
        EXPECT_TRUE(tool->Call(context, "ping").error().is(errRPCEnded));
        EXPECT_TRUE(tool->Call(context, "ping").error().is(errRPCEnded));
        EXPECT_TRUE(tool->Messages().pop(context).error().is(Cause::Closed));
    }
    EXPECT_EQ(log.pop(context).value(), "bye");
}

TEST_F(RPCProcessTest, CloseReleasesWaitingCallsAndAFullQueue)
{
    // Nobody takes the messages, so the queue fills up and the reader blocks. Close() has to
    // release it as well as the waiting call.
    auto const tool = start("while true; do echo '{\"method\":\"flood\"}'; done");
    auto waiting = std::async(std::launch::async, [&] { return tool->Call(context, "ping"); });
    EXPECT_EQ(waiting.wait_for(50ms), std::future_status::timeout);
    tool->Close();
    EXPECT_TRUE(waiting.get().error().is(errRPCEnded));
    EXPECT_TRUE(tool->Call(context, "ping").error().is(errRPCClosed));
    EXPECT_TRUE(tool->Notify("ping").error().is(errRPCClosed));
}

TEST_F(RPCProcessTest, TellsTheToolsCommandsFromItsHelpers)
{
    // The first sleep stays in the shell's own session and counts as a helper. setsid gives the
    // second a session of its own, and that one counts as a command.
    auto const tool = start("sleep 1000 & echo helper >&2; read -r line; setsid sleep 1000 & read -r line; sleep 1000");
    // Once this line has arrived the first sleep has been launched, so the next check really runs
    // with a helper present.
    EXPECT_EQ(log.pop(context).value(), "helper");
    EXPECT_FALSE(tool->RunsCommands());
    ASSERT_TRUE(tool->Notify("run"));
    // Notify() returns before the shell has acted on the line, so the change is polled for.
    while (!tool->RunsCommands())
        ASSERT_TRUE(context.sleep(1ms));
    tool->Close();
    EXPECT_FALSE(tool->RunsCommands());
}

} // namespace
} // namespace zelvik::airuntime
