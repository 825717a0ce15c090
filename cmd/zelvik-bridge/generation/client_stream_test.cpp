/*
 * Calls the handlers directly with recorded replies, on a registry that holds one running
 * generation for conversation "7". Attaching blocks until the stream ends, so those tests record
 * frames or cancel the client from a second thread, which first waits for the subscription. A test
 * clock moves finished generations past their retention without real waiting.
 */
#include "generation/client_stream.h"

#include "generation/frames.h"
#include "testing/test_clock.h"

#include <gmock/gmock.h>
#include <thread>

namespace zelvik::generation {
namespace {

using namespace std::chrono_literals;

class ClientStream : public ::testing::Test {
protected:
    using Handler = void (*)(genRegistry&, http::Request&, http::Reply&);

    // "<status> <body>"
    std::string call(Handler handler, http::Request request)
    {
        http::RecordedReply reply;
        handler(registry, request, reply);
        return fmt::format("{} {}", reply.status(), reply.body);
    }
    // The plus signs decode to spaces, so this also checks that the id is trimmed.
    std::string active() { return call(handleChatActive, { "GET", "/?conversationId=+7+" }); }
    std::string attach() { return call(handleChatAttach, { "GET", "/?conversationId=7" }); }

    void waitForSubscriber()
    {
        while (!live->hasSubscribers())
            std::this_thread::yield();
    }

    testing::TestClock clock;
    // The order of the members matters: the registry uses the clock, and the generation below
    // comes from the registry.
    genRegistry registry { clock };
    int cancelled = 0;
    std::shared_ptr<activeGen> const live = registry.registerGeneration("7", "small", [this] { ++cancelled; });
};

TEST_F(ClientStream, ActiveFollowsTheGenerationUntilItExpires)
{
    EXPECT_EQ(active(), "200 {\"active\":true,\"contentSoFar\":\"\",\"model\":\"small\",\"state\":\"thinking\"}\n");
    live->record(contentChunkFrame("Hi"));
    live->finish();
    // 30 s is within the 60 s of retention; the further 31 s make 61 and pass it.
    clock.advance(30s);
    EXPECT_EQ(active(), "200 {\"active\":false,\"contentSoFar\":\"Hi\",\"model\":\"small\",\"state\":\"streaming\"}\n");
    clock.advance(31s);
    EXPECT_EQ(active(), "200 {\"active\":false,\"contentSoFar\":\"\",\"model\":\"\",\"state\":\"\"}\n");
}

TEST_F(ClientStream, AttachReplaysWhatWasMissedAndThenFollows)
{
    auto const grounding = http::sseFrame(groundingEvent, "{}");
    for (auto const& frame : { contentChunkFrame("a"), grounding, contentChunkFrame("b") })
        live->record(frame);
    std::jthread const producer([&] {
        // Without this wait, "c" could be recorded before the client subscribes and would then
        // arrive inside the replayed text.
        waitForSubscriber();
        live->record(contentChunkFrame("c"));
        live->record(doneFrame);
        live->finish();
    });
    EXPECT_EQ(
        attach(), fmt::format("200 {}{}{}{}", grounding, contentChunkFrame("ab"), contentChunkFrame("c"), doneFrame));
    // The first call returned because finish() had closed its queue, so the generation is done by
    // now. All the text comes as one chunk, and the handler itself adds the "[DONE]".
    EXPECT_EQ(attach(), fmt::format("200 {}{}{}", grounding, contentChunkFrame("abc"), doneFrame));
    clock.advance(61s);
    EXPECT_EQ(attach(), fmt::format("200 {}", doneFrame));
}

TEST_F(ClientStream, AClientThatLeavesIsUnsubscribed)
{
    Cancellation client(Context::background());
    http::Request request("GET", "/?conversationId=7");
    request.context = client.context();
    std::jthread const leaving([&] {
        // Cancelling only now makes sure that the client leaves while it waits for frames, not
        // before it subscribes.
        waitForSubscriber();
        client.cancel();
    });
    EXPECT_EQ(call(handleChatAttach, request), "200 ");
    EXPECT_FALSE(live->hasSubscribers());
    // A client that leaves must not stop the work, which others may be watching.
    EXPECT_EQ(cancelled, 0);
}

TEST_F(ClientStream, StopCancelsARunningGeneration)
{
    EXPECT_EQ(call(handleChatStop, { "POST", "/", R"({"conversationId":" 7 "})" }), "200 {\"stopped\":true}\n");
    // Stopping only calls the callback; the generation counts as running until its producer calls
    // finish().
    live->finish();
    EXPECT_EQ(call(handleChatStop, { "POST", "/", R"({"conversationId":"7"})" }), "200 {\"stopped\":false}\n");
    EXPECT_EQ(cancelled, 1);
}

TEST_F(ClientStream, RefusesBadRequests)
{
    // The missing body can't be parsed. The GET below has none either but gets 405, because the
    // method is checked first.
    EXPECT_THAT(call(handleChatStop, { "POST", "/" }), ::testing::StartsWith("400 {\"error\":\"bad JSON: "));
    EXPECT_EQ(call(handleChatStop, { "GET", "/" }), "405 {\"error\":\"POST only\"}\n");
    for (auto const handler : { handleChatActive, handleChatAttach })
        EXPECT_EQ(call(handler, { "POST", "/" }), "405 {\"error\":\"GET only\"}\n");
}

} // namespace
} // namespace zelvik::generation
