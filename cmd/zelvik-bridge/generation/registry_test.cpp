#include "generation/registry.h"

#include "base/text.h"
#include "generation/frames.h"
#include "generation/test_frames.h"
#include "lib/airuntimeprotocol/event_envelope.h"
#include "testing/test_clock.h"

#include <gmock/gmock.h>
#include <thread>

namespace zelvik::generation {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using testing::takeFrames;

std::string runtimeFrame(std::string kind, std::string text)
{
    return canonicalRuntimeFrame({ .Kind = std::move(kind), .Data = { .Text = std::move(text) } });
}

class Registry : public ::testing::Test {
protected:
    testing::TestClock clock;
    genRegistry registry { clock };
    int cancelled = 0;
    std::shared_ptr<activeGen> const live = registry.registerGeneration("7", "small", [this] { ++cancelled; });
};

TEST(Frames, HaveTheirWireFormat)
{
    EXPECT_EQ(contentChunkFrame("x"), "data: {\"choices\":[{\"delta\":{\"content\":\"x\"}}]}\n\n");
    EXPECT_EQ(errorFrame("a\nb"), "event: error\ndata: {\"error\":\"a\\nb\"}\n\n");
    EXPECT_THAT(runtimeFrame("error", ""), ::testing::StartsWith("event: runtime\ndata: {"));
}

TEST_F(Registry, KeepsTheTextOfContentChunksAndRuntimeMessages)
{
    struct Case {
        std::vector<std::string> frames;
        std::string text;
    };
    Case const cases[] = {
        { { contentChunkFrame("a\n"), contentChunkFrame("\"b\""), doneFrame }, "a\n\"b\"" },
        { { contentChunkFrame("a"), runtimeFrame("message.delta", "b"), runtimeFrame("message.completed", "ab") },
            "ab" },
        { { runtimeFrame("message.completed", "whole") }, "whole" },
        { { "data: 1\r\ndata: {\"kind\":\"message.delta\",\"data\":{\"text\":\"crlf\"}}\r\n\r\n" }, "crlf" },
        { { contentChunkFrame(""), runtimeFrame("progress.updated", "no"), "event: x\n" + contentChunkFrame("no"),
              "data: {\"choices\":[]}\n\n", "data: {", "" },
            "" },
    };
    for (auto const& [frames, text] : cases) {
        auto const generation = registry.registerGeneration("other", "", {});
        auto const subscription = generation->subscribe();
        for (auto const& frame : frames)
            generation->record(frame);
        EXPECT_EQ(generation->contentString(), text);
        EXPECT_EQ(generation->snapshot().State, text.empty() ? "thinking" : "streaming");
        EXPECT_EQ(takeFrames(subscription), frames);
    }
}

TEST_F(Registry, KeepsTheBeginningAndTheEndOfAnEndlessOutput)
{
    live->record(contentChunkFrame("first\n"));
    std::string const line = std::string(1000, 'x') + "ä\n";
    for (std::size_t written = 0; written < 10 * KeptText::partLimit; written += line.size())
        live->record(contentChunkFrame(line));
    live->record(contentChunkFrame("last"));

    auto const text = live->contentString();
    EXPECT_LE(text.size(), 2 * KeptText::partLimit + 100);
    EXPECT_TRUE(text.starts_with("first\n"));
    EXPECT_TRUE(text.ends_with("ä\nlast"));
    EXPECT_THAT(text, ::testing::HasSubstr(" KiB of the output were not kept]\n\n"));
    EXPECT_EQ(text::toValidUtf8(text), text) << "no character is cut in two";
    EXPECT_EQ(live->subscribe().content, text);
}

TEST_F(Registry, KeepsTheLatestGrounding)
{
    live->record("event: grounding_sources\ndata: first\n\n");
    live->record("event:grounding_sources\r\ndata: second \r\ndata: line\r\n\r\n");
    live->record("event: grounding_sources\ndata:\n\n");
    live->record("event: grounding_sources\nevent: status\ndata: other\n\n");
    EXPECT_EQ(live->subscribe().grounding, "second\nline");
}

TEST_F(Registry, ReplacingCancelsOnlyARunningGeneration)
{
    auto const second = registry.registerGeneration("7", "", [this] { cancelled += 10; });
    EXPECT_TRUE(live->isDiscarded());
    EXPECT_FALSE(live->isDone());
    EXPECT_EQ(registry.get("7"), second);
    EXPECT_THAT(second->idempotencyKey(), ::testing::MatchesRegex("[0-9a-f]{32}"));
    EXPECT_NE(second->idempotencyKey(), live->idempotencyKey());

    second->finish();
    EXPECT_FALSE(registry.cancel("7"));
    registry.registerGeneration("7", "", {});
    EXPECT_FALSE(second->isDiscarded());
    EXPECT_TRUE(registry.cancel("7"));
    EXPECT_FALSE(registry.cancel("8"));
    EXPECT_EQ(cancelled, 1);
}

TEST_F(Registry, ForgetsAGenerationMoreThanAMinuteAfterItFinished)
{
    std::weak_ptr<activeGen> const unused = registry.registerGeneration("8", "", {});
    clock.advance(1h);
    live->finish();
    unused.lock()->finish();
    clock.advance(60s);
    EXPECT_EQ(registry.get("7"), live);
    clock.advance(1s);
    EXPECT_EQ(registry.get("7"), nullptr);

    Cancellation stop(Context::background());
    std::jthread const sweeper([&] { registry.runSweeper(stop.context()); });
    EXPECT_EQ(clock.waitForSleeper(), 60s);
    EXPECT_FALSE(unused.expired());
    clock.advance(60s);
    clock.waitForSleeper();
    EXPECT_TRUE(unused.expired());
    stop.cancel();
}

TEST_F(Registry, ASubscriberThatDoesNotReadLosesFramesAlone)
{
    auto const stalled = live->subscribe();
    auto const reading = live->subscribe();
    for (int i = 0; i < 300; ++i) {
        live->record(std::to_string(i));
        ASSERT_THAT(takeFrames(reading), ElementsAre(std::to_string(i)));
    }
    EXPECT_EQ(takeFrames(stalled).back(), "255");
    live->record("later");
    EXPECT_THAT(takeFrames(stalled), ElementsAre("later"));
}

TEST_F(Registry, DroppingASubscriptionUnsubscribes)
{
    std::optional subscription = live->subscribe();
    EXPECT_TRUE(live->hasSubscribers());
    subscription.reset();
    EXPECT_FALSE(live->hasSubscribers());
}

TEST_F(Registry, FinishCallsItsHookOnceAndThenClosesTheQueues)
{
    auto const subscription = live->subscribe();
    std::vector<std::string> calls;
    // Both hooks use the generation, which would deadlock under its lock.
    live->bindRuntime([&](std::string const&) { calls.push_back("record " + live->contentString()); },
        [&](std::string const& content, Result<> const& outcome) {
            EXPECT_TRUE(live->isDone());
            EXPECT_FALSE(subscription.frames->closed());
            calls.push_back(content + " " + outcome.error().text());
        });
    live->record(contentChunkFrame("a"));
    live->finish(fail("first"));
    live->finish(fail("second"));
    live->record(contentChunkFrame("b"));

    EXPECT_THAT(calls, ElementsAre("record a", "a first", "record ab"));
    EXPECT_TRUE(subscription.frames->closed());
    EXPECT_THAT(takeFrames(subscription), ElementsAre(contentChunkFrame("a")));
    EXPECT_TRUE(live->subscribe().done());
}

TEST_F(Registry, ALateSubscriberGetsEveryPieceExactlyOnce)
{
    for (int round = 0; round < 50; ++round) {
        auto const generation = registry.registerGeneration("race", "", {});
        std::jthread const producer([&] {
            for (int i = 0; i < 200; ++i)
                generation->record(contentChunkFrame(std::to_string(i)));
            generation->finish();
        });
        while (generation->contentString().empty())
            std::this_thread::yield();
        auto const subscription = generation->subscribe();
        auto text = subscription.content;
        if (!subscription.done()) {
            while (auto const frame = subscription.frames->pop(Context::background()))
                text += parseDeltaContent(**frame);
        }
        ASSERT_EQ(text, generation->contentString());
    }
}

} // namespace
} // namespace zelvik::generation
