/*
 * Tests an RPC connection against a real shell child that plays the tool and prints canned JSON
 * once it has read a request. One test checks that a call returns only after the messages ahead of
 * its reply were handled. The other checks which error texts reach a caller.
 */
#include "services/airuntime/rpc_connection.h"

#include "services/airuntime/rpc_process.h"
#include "testing/error_text.h"

#include <atomic>
#include <gtest/gtest.h>
#include <thread>

namespace zelvik::airuntime {
namespace {

using namespace std::chrono_literals;

struct RPCConnectionTest : ::testing::Test {
    // Answers the first request with this output, and waits for a second one before it exits.
    void start(std::string_view output)
    {
        // The output becomes printf's format inside single quotes, so it must contain no single
        // quote, and a percent sign or backslash would be interpreted.
        auto const script = fmt::format("read -r line; printf '{}'; read -r line", output);
        auto tool = startManagedRPCProcess({ .program = "sh", .arguments = { "-c", script } }, nullptr);
        connection.emplace(std::move(tool).value(), "Tool request failed");
    }

    Context const context = Context::background().withTimeout(20s);
    std::optional<RPCConnection> connection;
};

TEST_F(RPCConnectionTest, HandlesWhatCameBeforeAReplyFirst)
{
    start(R"({"method":"a"}{"method":"b"}{"id":1,"result":{}}{"method":"c"})");
    std::atomic<int> handled = 0;
    std::jthread const reader([&] {
        connection->readMessages([&](RPCMessage const& message) {
            (void)context.sleep(10ms);
            // The pause comes before counting, so a call that didn't wait would return while the
            // count is below 2. "c" follows the reply and may or may not be handled by then, so it
            // isn't counted.
            handled += message.Method != "c";
        });
    });
    EXPECT_TRUE(connection->call(context, "ping", json::Object()));
    EXPECT_EQ(handled, 2);
    // The reader thread is joined at the end of the scope, so its loop has to end first.
    connection->close();
}

TEST_F(RPCConnectionTest, MakesErrorsSafeToShow)
{
    start(R"({"id":1,"error":{"code":1,"message":"no /home/ann, token=abc"}})");
    EXPECT_EQ(testing::errorText(connection->call(context, "ping", json::Object())),
        "provider RPC 1: no local path, token=[redacted]");
    Cancellation caller(context);
    caller.cancel();
    EXPECT_TRUE(connection->call(caller.context(), "ping", json::Object()).error().is(Cause::Cancelled));
    EXPECT_EQ(connection->sanitizeError(Error(" ")).text(), "Tool request failed");
}

} // namespace
} // namespace zelvik::airuntime
