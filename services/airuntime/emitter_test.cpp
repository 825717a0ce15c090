/*
 * Drives one emitter from the sending side and compares what its stream hands to the reader. The
 * fixture is built anew for each test, so numbering starts at 1 every time. A test takes the
 * stream with a small capacity, sends, and closes the emitter before it reads everything to the
 * end. The last fixture test instead reads while its senders are still running.
 */
#include "services/airuntime/emitter.h"

#include "testing/fake_adapter.h"

#include <future>
#include <gmock/gmock.h>
#include <thread>

namespace zelvik::airuntime {
namespace {

using namespace airuntimeprotocol;
using namespace std::chrono_literals;
using ::testing::ElementsAre;

struct EmitterTest : ::testing::Test {
    // With the default context a send has no deadline, so on a full queue it blocks until there is
    // room or the turn is finished.
    bool say(std::string text, Context const& context = Context::background())
    {
        return emitter.emit(context, EventKind::messageDelta, { .Text = std::move(text) });
    }

    Emitter emitter { testing::sampleExecutionRequest(), "id-", systemClock() };
};

TEST_F(EmitterTest, NumbersEventsAndLeavesAGapForADroppedOne)
{
    auto stream = emitter.takeStream(2);
    EXPECT_TRUE(say("a"));
    EXPECT_FALSE(say("")); // invalid
    EXPECT_TRUE(emitter.emit(Context::background(), EventKind::messageDelta, { .Text = "b" }, "own"));
    // "a" and "b" already fill the queue of two, so this send gives up after its millisecond. It
    // has taken number 4 by then, as the invalid one took 2, and the final status becomes 5. That
    // status needs no room: finish() gets it in although the queue is full.
    EXPECT_FALSE(say("no room", Context::background().withTimeout(1ms)));
    emitter.finish("completed");
    emitter.close();

    std::vector<std::string> seen;
    for (auto const& event : testing::readAllEvents(stream))
        seen.push_back(
            fmt::format("{} {} {} {}", event.Sequence, event.EventID, event.LogicalConversationID, event.SegmentID));
    EXPECT_THAT(seen,
        ElementsAre(
            "1 id-1 conversation-1 segment-1", "3 own conversation-1 segment-1", "5 id-5 conversation-1 segment-1"));
}

TEST_F(EmitterTest, NamesTheFolderOfToolsAndRequestsAlsoWithoutItsPath)
{
    auto stream = emitter.takeStream(2);
    auto const& context = Context::background();
    emitter.emit(context, EventKind::toolStarted,
        { .Tool = ToolEvent { .CallID = "c", .Name = "Bash", .WorkingDirectory = "/home/me/notes" } });
    emitter.emit(context, EventKind::approvalRequested,
        { .Approval = ApprovalEvent { .RequestID = "r", .Action = "Bash", .WorkingDirectory = "/home/me/notes" } });
    emitter.close();
    auto const events = testing::readAllEvents(stream);
    ASSERT_EQ(events.size(), 2u);
    EXPECT_EQ(events[0].Data.Tool->WorkspaceName, "Managed workspace / notes");
    EXPECT_EQ(events[1].Data.Approval->WorkspaceName, "Managed workspace / notes");
}

TEST_F(EmitterTest, LetsNothingFollowTheTerminalStatus)
{
    // Eight places are more than this test needs, so a refused event can't be blamed on a full
    // queue.
    auto stream = emitter.takeStream(8);
    EXPECT_TRUE(emitter.emit(Context::background(), EventKind::statusChanged, { .Status = "Interrupted" }));
    emitter.finishWithError("provider", "Too late");
    emitter.finish("completed");
    EXPECT_FALSE(say("late"));
    emitter.close();
    EXPECT_THAT(testing::outline(testing::readAllEvents(stream)), ElementsAre("status.changed Interrupted"));
}

TEST_F(EmitterTest, HasNoLimitUntilTheStreamIsTaken)
{
    for (int i = 0; i < 100; ++i)
        ASSERT_TRUE(say("history"));
    EXPECT_FALSE(emitter.full());
    // The limit of two applies from here on. The hundred events sent before stay readable, but
    // they make the queue count as full.
    auto stream = emitter.takeStream(2);
    EXPECT_TRUE(emitter.full());
    emitter.close();
    EXPECT_EQ(testing::readAllEvents(stream).size(), 100u);
}

TEST_F(EmitterTest, FinishesWhileAnotherSenderWaitsForAStalledReader)
{
    auto stream = emitter.takeStream(1);
    say("fills the queue");
    auto waiting = std::async(std::launch::async, [&] { return say("waits"); });
    // The second sender must still be blocked when the turn is finished, or the test would prove
    // nothing about waiting senders.
    EXPECT_EQ(waiting.wait_for(20ms), std::future_status::timeout);
    emitter.finishWithError("cancelled", "Stopped", "cancelled");
    emitter.close();
    // The blocked send fails and its text never reaches the stream, while the error and the status
    // both get in beyond the capacity of one.
    EXPECT_FALSE(waiting.get());
    EXPECT_THAT(testing::outline(testing::readAllEvents(stream)),
        ElementsAre("message.delta fills the queue", "error cancelled", "status.changed cancelled"));
}

TEST_F(EmitterTest, KeepsTheQueueInSequenceOrderWithSeveralSenders)
{
    auto stream = emitter.takeStream(4);
    auto const send = [&] {
        for (int i = 0; i < 500; ++i)
            say("x");
    };
    // Three senders of 500 events make 1500. They share four places, so they block again and again
    // and compete for the next number. The array is declared after the stream, so the threads are
    // joined before the stream goes away.
    std::jthread const senders[] = { std::jthread(send), std::jthread(send), std::jthread(send) };
    for (std::uint64_t expected = 1; expected <= 1500; ++expected)
        EXPECT_EQ(stream.next(Context::background()).value().Sequence, expected);
}

TEST(EventIdPrefix, DiffersFromTurnToTurn)
{
    // Both prefixes are for the same segment, so only the 16 random hex digits can tell them
    // apart.
    auto const first = randomEventIdPrefix("segment-1").value();
    EXPECT_THAT(first, ::testing::MatchesRegex("segment-1-[0-9a-f]{16}-"));
    EXPECT_NE(first, randomEventIdPrefix("segment-1").value());
}

} // namespace
} // namespace zelvik::airuntime
