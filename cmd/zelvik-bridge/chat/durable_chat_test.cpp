/*
 * Runs turns that carry a conversation id against a scripted model and checks three ends of each:
 * what the client reads, what the registry holds and what is stored. To act in the middle of a
 * turn, a test sends the request on a second thread, polls the entry of conversation 7 until the
 * expected text is there, and only then stops, replaces or shuts down. The scripted answer has to
 * pause at that text, or the moment could be missed. Two tests bypass the routes and call a
 * DurableChat of their own, to read its frames directly.
 */
#include "chat/test_chat.h"
#include "platform/files.h"

#include <future>

namespace zelvik::chat {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::StartsWith;

class Durable : public testing::TestChat {
protected:
    // The id is padded on purpose: the tests look the turn up as "7", so they pass only if it is
    // trimmed on the way in.
    static http::Request durableRequest() { return chatRequest(R"("stream":true,"conversation_id":" 7 ",)"); }

    std::future<std::vector<std::string>> inBackground(http::Request request)
    {
        // The request is copied into the lambda, since the caller's object may be gone before the
        // thread reads it. A future from std::async also waits in its destructor, so the turn must
        // come to an end even when a test doesn't call get().
        return std::async(std::launch::async, [this, request] { return eventsOf(send(request)); });
    }

    static bool eventually(std::function<bool()> const& condition)
    {
        auto const limit = Context::background().withTimeout(20s);
        while (!condition() && limit.sleep(2ms)) { }
        // Asked once more after the loop, so that a condition that came true during the last sleep
        // still counts. The condition therefore runs again after it has succeeded and must not
        // have side effects.
        return condition();
    }
    bool waitForText(std::string_view text)
    {
        // Compares the whole text, so it fits only a script that stops there: once "two" has
        // followed "One ", waiting for "One " would run into the limit.
        return eventually([&] { return live() && live()->contentString() == text; });
    }
    // Null until the turn is registered. The entry can still be found after the stream has ended,
    // which is why tests can ask it for isDone() afterwards.
    std::shared_ptr<generation::activeGen> live() { return generations.registry.get("7"); }

    std::vector<std::string> saved()
    {
        std::vector<std::string> messages;
        cloud.service.change([&](testing::Workspace& workspace) {
            for (auto const& message : workspace.messages)
                messages.push_back(fmt::format("{} {} {}", message.conversationId, message.Model, message.Content));
        });
        return messages;
    }

    // Must be declared before `pausing`, whose initializer copies it: members are initialized in
    // the order of their declaration.
    Path const gate = home / "continue";
    testing::ModelResponse const pausing { .steps
        = { { .content = "One " }, { .waitForFile = gate, .content = "two" } } };
    // Doesn't finish by itself, so the tests that use it end the turn by a stop, a replacement or
    // a shutdown.
    testing::ModelResponse const hanging { .steps = { { .content = "One ", .hang = true } } };
    testing::ModelResponse const answer { .steps = { { .content = "Whole" } } };
};

TEST_F(Durable, TheAnswerIsSavedBeforeTheStreamEnds)
{
    script({ answer });
    auto request = chatRequest();
    // Here the id comes in the header alone; the body has no conversation_id.
    request.headers.set("X-Zelvik-Conversation-Id", " 7 ");
    auto const reply = send(request);
    EXPECT_THAT(eventsOf(reply), ElementsAre("Whole", "[DONE]"));
    EXPECT_EQ(reply.headers.get("X-Zelvik-Bridge-Owns-Persistence"), "1");
    // Checked without waiting: send() has returned, so the message must have reached the cloud
    // before "[DONE]" ended the stream.
    EXPECT_THAT(saved(), ElementsAre("7 small Whole"));
    EXPECT_THAT(cloud.requests().at(0).body, ::testing::HasSubstr(live()->idempotencyKey()));
    EXPECT_TRUE(live()->isDone());
}

TEST_F(Durable, GoesOnAndKeepsItsServerAfterItsClientHasLeft)
{
    script({ pausing });
    Cancellation client(context);
    auto request = durableRequest();
    // Ties the request to a context of its own, so that the client can leave without cancelling
    // the root context that the tasks run under.
    request.context = client.context();
    auto asking = inBackground(request);
    EXPECT_TRUE(waitForText("One "));
    client.cancel();
    // Waits until the request has ended after the cancellation. The turn itself is still held at
    // the gate.
    asking.get();

    for (int minute = 0; minute < 7; ++minute)
        clock.advance(clock.waitForSleeper());
    // Waits for the next sleep, which shows that the work done after the seventh wake-up is over.
    // Without it the servers might be counted before the idle check has run.
    clock.waitForSleeper();
    EXPECT_EQ(model->runningServers(), 1) << "not stopped as idle";

    auto attached = inBackground({ "GET", "/chat/attach?conversationId=7" });
    // The gate opens only once the second client is subscribed, so "One " reaches it as replay and
    // "two" as a chunk of its own.
    EXPECT_TRUE(eventually([&] { return live()->hasSubscribers(); }));
    EXPECT_TRUE(createFile(gate, "", Access::Private));
    EXPECT_THAT(attached.get(), ElementsAre("One ", "two", "[DONE]"));
    EXPECT_THAT(saved(), ElementsAre("7 small One two"));
}

TEST_F(Durable, AStoppedTurnIsSaved)
{
    script({ hanging });
    auto asking = inBackground(durableRequest());
    EXPECT_TRUE(waitForText("One "));
    EXPECT_EQ(send({ "POST", "/chat/stop", R"({"conversationId":"7"})" }).body, "{\"stopped\":true}\n");
    // A stop looks like a normal end to the client: no error event comes before "[DONE]".
    EXPECT_THAT(asking.get(), ElementsAre("One ", "[DONE]"));
    EXPECT_THAT(saved(), ElementsAre("7 small One "));
}

TEST_F(Durable, AReplacedTurnIsNotSaved)
{
    script({ hanging, answer });
    auto first = inBackground(durableRequest());
    EXPECT_TRUE(waitForText("One "));
    // The same conversation id makes this turn take the place of the first. The scripted responses
    // are used in order, so the first request hangs and this one gets "Whole".
    EXPECT_THAT(eventsOf(send(durableRequest())), ElementsAre("Whole", "[DONE]"));
    EXPECT_THAT(first.get(), ElementsAre("One ", "[DONE]"));
    EXPECT_THAT(saved(), ElementsAre("7 small Whole"));
}

TEST_F(Durable, AShutdownQueuesTheTextSoFar)
{
    script({ hanging });
    auto asking = inBackground(durableRequest());
    EXPECT_TRUE(waitForText("One "));
    shutDown();
    EXPECT_THAT(asking.get(), ElementsAre("One ", "[DONE]"));
    // The text waits in the local table. No polling is needed, because shutDown() has joined the
    // tasks.
    EXPECT_THAT(column("SELECT content FROM pending_messages"), ElementsAre("One "));
}

TEST_F(Durable, TheTimeLimitEndsATurnWithoutAnError)
{
    script({ { .steps = { { .hang = true } } } });
    LocalChat local(config, models, chat.grounding(), tools, log);
    // Built by hand to pass a limit of 50 ms; the fixture's own chat offers no way to set it here.
    DurableChat durable(local, generations, tasks, log, 50ms);
    auto const frames = durable.runDurableGeneration("7", local.prepareTurn(context, { .model = "small" }).value());
    auto const limit = context.withTimeout(20s);
    EXPECT_EQ(*frames->pop(limit).value(), generation::doneFrame);
    EXPECT_TRUE(frames->pop(limit).error().is(Cause::Closed));
    // Joins the tasks while `local` and `durable` still exist. Both are destroyed at the end of
    // this body, before the fixture's destructor would do the joining.
    shutDown();
}

TEST_F(Durable, AClientThatNeverReadsDoesNotHoldUpTheTurn)
{
    script({ { .steps = { { .content = "x", .repeat = 70'000 } } } });
    LocalChat local(config, models, chat.grounding(), tools, log);
    DurableChat durable(local, generations, tasks, log);
    auto const frames = durable.runDurableGeneration("7", local.prepareTurn(context, { .model = "small" }).value());
    while (!live()->isDone())
        std::this_thread::sleep_for(5ms);
    EXPECT_THAT(saved(), ElementsAre("7 small " + std::string(70'000, 'x')));
    // Nothing was popped during the turn, so the queue filled up at 65,536 frames and the rest of
    // the 70,000 chunks are missing from it. The saved text above has them all.
    EXPECT_EQ(frames->drain().size(), 65'536u);
    shutDown();
}

TEST_F(Durable, AnExceptionBecomesAnErrorAndTheTextIsSaved)
{
    script({ { .steps = { { .content = "One ", .toolName = "throwing" } } } });
    EXPECT_THAT(eventsOf(send(durableRequest())),
        ElementsAre("One ", StartsWith("tool_call "), R"(error {"error":"internal error"})", "[DONE]"));
    // The exception's own text goes to the log only; the client reads just "internal error".
    EXPECT_THAT(log.take(), ElementsAre("durable generation panic (conv 7): thrown by a tool"));
    EXPECT_THAT(saved(), ElementsAre("7 small One "));
}

TEST_F(Durable, AfterARefusalOfToolsTheGroundingIsKeptForReplayUnlessItIsDisabled)
{
    add({ { 1, "Kettle", "kettle" } });
    script({ { .status = 400 }, answer, { .status = 400 }, answer });
    send(durableRequest());
    // The reply to the first request isn't looked at. Attaching after the turn is over shows that
    // the sources sent during the fallback were kept along with the text.
    EXPECT_THAT(eventsOf(send({ "GET", "/chat/attach?conversationId=7" })),
        ElementsAre(StartsWith("grounding_sources "), "Whole", "[DONE]"));
    EXPECT_THAT(log.take(), IsEmpty());

    // The first refusal was remembered, so without this the second turn wouldn't offer tools and
    // would never meet the second 400.
    models.toolSupport.setModelToolSupport("small", true);
    auto const reply = send(chatRequest(R"("stream":true,"conversation_id":"7","disable_grounding":true,)"));
    EXPECT_THAT(eventsOf(reply), ElementsAre("Whole", "[DONE]"));
    EXPECT_THAT(toolsOffered(), ElementsAre(true, false, true, false));
}

} // namespace
} // namespace zelvik::chat
