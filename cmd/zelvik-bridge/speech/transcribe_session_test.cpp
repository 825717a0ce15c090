#include "speech/transcribe_session.h"

#include "testing/recorded_log.h"
#include "testing/test_clock.h"

#include <gmock/gmock.h>
#include <thread>

namespace zelvik::speech {
namespace {

using namespace std::chrono_literals;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::EndsWith;

Samples sound(int milliseconds)
{
    return Samples(milliseconds * 16, 9000);
}

// "transcribing mic 0-8000", "segment mic 0-8000 Hello"
std::string describe(transcribeEvent const& event)
{
    auto description = event.Type == "status" ? event.State : event.Type;
    if (!event.Channel.empty())
        description += fmt::format(" {} {}-{}", event.Channel, event.StartMs, event.EndMs);
    return event.Text.empty() ? description : description + " " + event.Text;
}

// Each transcription waits until the test provides its result.
class Session : public ::testing::Test {
protected:
    ~Session() override { session->cancel(); }

    Result<std::string> transcribe(Context const& sessionContext, std::string_view wav)
    {
        started.tryPush(wav.size());
        return TRY(results.pop(sessionContext));
    }

    // Waits until the session has finished by itself, and returns all its events.
    std::vector<std::string> finishedLog()
    {
        EXPECT_TRUE(finished.pop(context));
        auto const subscription = session->subscribe();
        EXPECT_TRUE(subscription.live->closed());
        std::vector<std::string> events;
        std::ranges::transform(subscription.past, std::back_inserter(events), describe);
        return events;
    }

    Context const context = Context::background().withTimeout(200s);
    testing::TestClock clock;
    testing::RecordedLog log;
    Queue<std::size_t> started { 1000 };
    Queue<Result<std::string>> results { 1000 };
    Queue<bool> finished { 2 };
    Tasks tasks { Context::background(), log };
    std::shared_ptr<transcribeSession> const session = transcribeSession::newTranscribeSession(
        { { "mic", "system" }, std::bind_front(&Session::transcribe, this), [this] { finished.tryPush(true); } }, tasks,
        log, clock)
                                                           .value();
};

TEST_F(Session, TranscribesTheOldestSegmentOfAllChannelsFirst)
{
    ASSERT_TRUE(session->ingest(1, sound(8000)));
    EXPECT_EQ(started.pop(context).value(), 256'044u);
    ASSERT_TRUE(session->ingest(1, sound(8000)));
    ASSERT_TRUE(session->ingest(0, sound(8300)));
    EXPECT_EQ(session->ingest(2, sound(10)).error().text(), "channel index 2 out of range");
    session->endIngest();
    EXPECT_EQ(session->ingest(0, sound(10)).error().text(), "session finished");
    EXPECT_FALSE(session->isDone());

    for (auto const& result : std::vector<Result<std::string>> { " One.\n", fail("broken"), " \n", "Four." })
        results.tryPush(result);
    EXPECT_THAT(finishedLog(),
        ElementsAre("ready", "transcribing", "transcribing system 0-8000", "segment system 0-8000 One.",
            "transcribing system 8000-16000", "segment-error system 8000-16000", "transcribing mic 0-8000",
            "transcribing mic 8000-8300", "segment mic 8000-8300 Four.", "ready", "done"));
    EXPECT_THAT(log.take(), Contains(EndsWith("channel system segment [8000,16000]ms failed: broken")));
}

// Somebody listens to a meeting for ten minutes, and each segment takes as long as it lasts.
TEST_F(Session, ASilentMicrophoneCostsNothing)
{
    for (int i = 0; i < 75; ++i) {
        ASSERT_TRUE(session->ingest(0, Samples(8000 * 16, 20)));
        ASSERT_TRUE(session->ingest(1, sound(8000)));
        ASSERT_TRUE(started.pop(context));
        results.tryPush("Word.");
    }
    session->endIngest();
    auto const events = finishedLog();
    auto const count = [&](std::string_view kind) {
        return std::ranges::count_if(events, [&](auto const& event) { return event.starts_with(kind); });
    };
    EXPECT_EQ(count("segment system"), 75);
    EXPECT_EQ(count("transcribing mic"), 75);
    EXPECT_EQ(count("overrun"), 0);
    EXPECT_FALSE(started.tryPop());
}

// The speech server takes as long for a click as for a sentence.
TEST_F(Session, SegmentsThatHaveWaitedAreTranscribedTogether)
{
    ASSERT_TRUE(session->ingest(1, sound(8000)));
    ASSERT_TRUE(started.pop(context));
    for (int i = 0; i < 30; ++i) {
        auto click = sound(i % 2 == 0 ? 10 : 0);
        click.resize(1200 * 16);
        ASSERT_TRUE(session->ingest(0, click));
    }
    clock.advance(6s);
    session->endIngest();
    for (auto const* text : { "One.", "Two.", "Three." })
        results.tryPush(text);
    EXPECT_THAT(finishedLog(),
        ElementsAre("ready", "transcribing", "transcribing system 0-8000", "segment system 0-8000 One.",
            "transcribing mic 0-27600", "segment mic 0-27600 Two.", "transcribing mic 27600-28800",
            "transcribing mic 28800-34800", "segment mic 28800-34800 Three.", "transcribing mic 34800-36000", "ready",
            "done"));
    EXPECT_EQ(started.tryPop(), 44 + 27'600 * 32);
}

TEST_F(Session, IsInUseWhileAudioArrivesOrSomebodyReads)
{
    EXPECT_TRUE(session->isInUse()) << "its page is about to connect";
    clock.advance(30s);
    EXPECT_FALSE(session->isInUse());
    {
        auto const reader = session->subscribe();
        EXPECT_TRUE(session->isInUse());
    }
    EXPECT_FALSE(session->isInUse());
    session->markIngestAttached();
    EXPECT_TRUE(session->isInUse());
    ASSERT_TRUE(session->ingest(0, sound(8000)));
    session->endIngest();
    EXPECT_FALSE(session->isInUse()) << "nobody waits for the rest";
}

TEST_F(Session, ABacklogOfMoreThanAMinuteLosesItsOldestSegments)
{
    ASSERT_TRUE(session->ingest(0, sound(72'000)));
    ASSERT_TRUE(started.pop(context));
    session->cancel();
    EXPECT_THAT(finishedLog(),
        ElementsAre("ready", "overrun mic 0-8000", "overrun mic 8000-16000", "transcribing",
            "transcribing mic 16000-24000", "done"));
    EXPECT_THAT(log.take(), Contains(EndsWith("channel mic overrun: dropped 2 segment(s) [0,16000]ms")));
    EXPECT_FALSE(finished.tryPop());
}

TEST_F(Session, EndsAfterTwoMinutesWithoutAnIngestSocket)
{
    EXPECT_EQ(clock.waitForSleeper(), 120s);
    clock.advance(120s);
    EXPECT_THAT(finishedLog(), ElementsAre("ready", "done"));
    EXPECT_THAT(log.take(), Contains(EndsWith("reaped: no ingest attached within 2m0s")));
}

TEST_F(Session, WithAnIngestSocketEndsAfterFourHoursAndSaysSoBefore)
{
    session->markIngestAttached();
    EXPECT_EQ(clock.waitForSleeper(), 120s);
    clock.advance(120s);
    EXPECT_EQ(clock.waitForSleeper(), 4h - 10min - 120s);
    clock.advance(4h - 10min - 120s);
    EXPECT_EQ(clock.waitForSleeper(), 10min);
    ASSERT_TRUE(session->ingest(0, sound(300)));
    results.tryPush("Bye.");
    clock.advance(10min);
    EXPECT_THAT(finishedLog(),
        ElementsAre(
            "ready", "expiring", "transcribing", "transcribing mic 0-300", "segment mic 0-300 Bye.", "ready", "done"));
}

TEST_F(Session, ASubscriberThatDoesNotReadMissesEventsButDelaysNothing)
{
    auto const slow = session->subscribe();
    for (int i = 0; i < 200; ++i) {
        results.tryPush("Word.");
        ASSERT_TRUE(session->ingest(0, sound(8000)));
        ASSERT_TRUE(started.pop(context));
    }
    session->endIngest();
    EXPECT_GT(finishedLog().size(), 400u);
    EXPECT_EQ(slow.live->drain().size(), 256u);
    EXPECT_TRUE(slow.live->closed());
}

// Overruns are published by the ingesting threads, everything else by the worker.
TEST_F(Session, EverySubscriberSeesTheEventsInTheOrderOfTheLog)
{
    for (int i = 0; i < 50; ++i)
        results.tryPush("Word.");
    std::vector<transcribeSession::Subscription> subscriptions[2];
    auto const feed = [&](std::size_t channel) {
        for (int i = 0; i < 25; ++i) {
            subscriptions[channel].push_back(session->subscribe());
            EXPECT_TRUE(session->ingest(channel, sound(i == 0 ? 80'000 : 8000)));
        }
    };
    {
        std::jthread const first(feed, 0);
        std::jthread const second(feed, 1);
    }
    session->cancel();

    auto const expected = finishedLog();
    for (auto const& list : subscriptions) {
        for (auto const& [past, live] : list) {
            std::vector<std::string> seen;
            std::ranges::transform(past, std::back_inserter(seen), describe);
            std::ranges::transform(live->drain(), std::back_inserter(seen), describe);
            ASSERT_EQ(seen, expected);
        }
    }
}

} // namespace
} // namespace zelvik::speech
