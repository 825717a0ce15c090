// How turns end: interrupted, given up, replaced, or with the tool or the bridge.

#include "services/airuntime/adapters/codex/test_codex_adapter.h"

#include <future>

namespace zelvik::airuntime::codex {
namespace {

TEST_F(CodexAdapterTest, InterruptsOnlyATurnThatHasStarted)
{
    start({ .turns = { { .startWhenFile = home / "go", .steps = { { .text = "Begun" }, { .hang = true } } } } });
    auto handle = run(codexRequest());
    EXPECT_TRUE(adapter->Steer(context, "segment-1", "faster"));
    EXPECT_EQ(lastParams("turn/steer").textAt("expectedTurnId"), "turn-1");
    auto interrupted = std::async(std::launch::async, [&] { return adapter->Interrupt(context, "segment-1"); });
    EXPECT_EQ(interrupted.wait_for(50ms), std::future_status::timeout);
    EXPECT_THAT(tool->messages("turn/interrupt"), IsEmpty());
    createFile("go");
    EXPECT_EQ(errorText(interrupted.get()), "");
    EXPECT_EQ(outline(readAllEvents(handle.Events)).back(), "status.changed interrupted");
    // A command that was running would outlive the turn.
    EXPECT_EQ(lastParams("thread/backgroundTerminals/clean").textAt("threadId"), handle.NativeSessionRef);
    EXPECT_EQ(errorText(adapter->Interrupt(context, "segment-1")), "Codex execution segment is not active");
    EXPECT_TRUE(adapter->Stop(context, "segment-1"));
}

TEST_F(CodexAdapterTest, InterruptsTheTurnWhenItsContextEnds)
{
    start({ .turns = { { .steps = { { .hang = true } } } } });
    Cancellation caller(context);
    auto handle = adapter->Start(caller.context(), codexRequest()).value();
    EXPECT_EQ(next(handle, EventKind::statusChanged).Status, "running");
    caller.cancel();
    EXPECT_THAT(readAllEvents(handle.Events), IsEmpty()); // cut off, without a final status
    EXPECT_EQ(lastParams("turn/interrupt").textAt("turnId"), "turn-1");
}

// The caller's Stop() and the adapter's own reaction to the cancelled context run at the same time.
TEST_F(CodexAdapterTest, InterruptsEachTurnThatIsCancelledAndThenStopped)
{
    start({ .turns = std::vector<testing::CodexTurn>(5, { .steps = { { .hang = true } } }) });
    for (std::size_t turn = 1; turn <= 5; ++turn) {
        Cancellation caller(context);
        auto const handle = adapter->Start(caller.context(), codexRequest()).value();
        caller.cancel();
        EXPECT_TRUE(adapter->Stop(context, "segment-1"));
        ASSERT_EQ(tool->messages("turn/interrupt").size(), turn);
    }
}

TEST_F(CodexAdapterTest, InterruptsATurnWhoseStartWasGivenUp)
{
    start({ .turns = { { .replyWhenFile = home / "go", .steps = { { .hang = true } } } } });
    Cancellation caller(context);
    auto started = std::async(std::launch::async, [&] { return adapter->Start(caller.context(), codexRequest()); });
    ASSERT_TRUE(tool->waitForMessage("turn/start"));
    caller.cancel();
    EXPECT_TRUE(started.get().error().is(Cause::Cancelled));
    createFile("go");
    ASSERT_TRUE(tool->waitForMessage("turn/interrupt"));
    EXPECT_EQ(lastParams("turn/interrupt").textAt("turnId"), "turn-1");
}

TEST_F(CodexAdapterTest, ANewTurnEndsTheOldOneOfItsSegment)
{
    start({ .turns = { { .steps = { { .hang = true } } } } });
    auto first = run(codexRequest());
    EXPECT_EQ(next(first, EventKind::statusChanged).Status, "running");
    auto second = run(codexRequest());
    EXPECT_THAT(readAllEvents(first.Events), IsEmpty());
    EXPECT_THAT(outline(readAllEvents(second.Events)), ::testing::Contains("status.changed completed"));
    EXPECT_EQ(tool->messages("turn/interrupt").size(), 1u);
}

TEST_F(CodexAdapterTest, FailsTheTurnsOfADeadTool)
{
    start({ .turns = { { .steps = { { .text = "Half" }, { .waitForFile = home / "go", .crash = true } } } } });
    auto handle = run(codexRequest());
    next(handle, EventKind::messageDelta);
    createFile("go");
    EXPECT_THAT(outline(readAllEvents(handle.Events)), ElementsAre("error provider", "status.changed failed"));
    EXPECT_EQ(errorText(adapter->Interrupt(context, "segment-1")), "Codex execution segment is not active");
    EXPECT_EQ(errorText(adapter->Start(context, codexRequest())), "managed RPC process ended");
}

TEST_F(CodexAdapterTest, LeavesTurnsOpenWhenTheBridgeEnds)
{
    start({ .turns = { { .steps = { { .hang = true } } }, { .steps = { { .hang = true } } } } });
    auto first = run(codexRequest());
    auto second = run(codexRequest("segment-2"));
    next(first, EventKind::statusChanged);
    next(second, EventKind::statusChanged);
    lifetime.cancel();
    EXPECT_THAT(readAllEvents(first.Events), IsEmpty());
    EXPECT_TRUE(adapter->Close());
    EXPECT_THAT(readAllEvents(second.Events), IsEmpty());
    EXPECT_EQ(errorText(adapter->Start(context, codexRequest())), "managed RPC process is closed");
}

TEST_F(CodexAdapterTest, FindsTheEndOfATurnThatWasNotReported)
{
    start({ .turns = { { .steps = { { .text = "Hi" } }, .losesItsEnd = true } } });
    auto handle = run(codexRequest());
    next(handle, EventKind::messageDelta);
    std::vector<std::string> end;
    auto const reader = std::async(std::launch::async, [&] { end = outline(readAllEvents(handle.Events)); });
    while (reader.wait_for(5ms) == std::future_status::timeout)
        clock.advance(10s);
    EXPECT_THAT(end, ElementsAre("message.completed Hi", "status.changed completed"));
}

TEST_F(CodexAdapterTest, AStalledReaderHoldsUpNobodyElse)
{
    std::vector<CodexStep> flood(10'100, { .method = "item/agentMessage/delta", .params = { { "delta", "x" } } });
    flood.front().waitForFile = home / "go";
    flood.back().hang = true;
    start({ .turns = { { .steps = { { .text = "Hi" }, { .hang = true } } }, { .steps = flood } } });
    auto other = run(codexRequest());
    auto stalled = run(codexRequest("segment-2"));
    createFile("go");
    ASSERT_TRUE(tool->waitForMessage("turn/interrupt")); // it is cut off, and not continued with gaps
    EXPECT_EQ(lastParams("turn/interrupt").textAt("turnId"), "turn-2");
    EXPECT_EQ(outline(readAllEvents(stalled.Events)).back(), "message.delta x");

    EXPECT_EQ(errorText(adapter->Stop(context, "segment-1")), "");
    EXPECT_EQ(outline(readAllEvents(other.Events)).back(), "status.changed interrupted");
}

} // namespace
} // namespace zelvik::airuntime::codex
