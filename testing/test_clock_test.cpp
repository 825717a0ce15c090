#include "testing/test_clock.h"

#include <gtest/gtest.h>
#include <thread>

namespace zelvik::testing {
namespace {

using namespace std::chrono_literals;

TEST(TestClock, WakesSleepersOnlyAtTheirWakeTime)
{
    TestClock clock;
    auto const start = clock.now();
    std::jthread sleeper([&] {
        EXPECT_TRUE(clock.sleep(Context::background(), 60s));
        EXPECT_EQ(clock.now(), start + 61s);
        EXPECT_TRUE(clock.sleep(Context::background(), 5s));
    });
    EXPECT_EQ(clock.waitForSleeper(), 60s);
    clock.advance(59s);
    EXPECT_EQ(clock.waitForSleeper(), 1s) << "still the same sleep";
    clock.advance(2s);
    EXPECT_EQ(clock.waitForSleeper(), 5s) << "the next one";
    clock.advance(5s);
}

TEST(TestClock, CancellingTheContextEndsASleep)
{
    TestClock clock;
    Cancellation cancellation(Context::background());
    std::jthread sleeper([&] { EXPECT_TRUE(clock.sleep(cancellation.context(), 1h).error().is(Cause::Cancelled)); });
    EXPECT_EQ(clock.waitForSleeper(), 1h);
    cancellation.cancel();
}

} // namespace
} // namespace zelvik::testing
