// A clock that stands still until a test moves it.
//
//     std::jthread loop([&] { runSyncLoop(context, clock); });
//     EXPECT_EQ(clock.waitForSleeper(), 300s);
//     clock.advance(300s); // the loop goes on
#pragma once

#include "base/clock.h"

#include <condition_variable>
#include <mutex>
#include <set>

namespace zelvik::testing {

class TestClock final : public Clock {
public:
    explicit TestClock(Time now = std::chrono::sys_days(std::chrono::year(2026) / 3 / 14) + std::chrono::hours(9))
        : start_(now)
    {
    }

    Time now() const override
    {
        std::lock_guard lock(mutex_);
        return start_ + passed_;
    }

    SteadyTime steadyNow() const override
    {
        std::lock_guard lock(mutex_);
        return SteadyTime(std::chrono::hours(1) + passed_);
    }

    Result<> sleep(Context const& context, Duration duration) override
    {
        std::unique_lock lock(mutex_);
        auto const wake = passed_ + duration;
        if (duration > Duration::zero()) {
            auto const self = sleepers_.insert(wake);
            changed_.notify_all();
            auto const awake = [&] { return passed_ >= wake; };
            bool const slept = context.deadline()
                ? changed_.wait_until(lock, context.stopToken(), *context.deadline(), awake)
                : changed_.wait(lock, context.stopToken(), awake);
            if (!slept)
                sleepers_.erase(self);
        }
        return context.check();
    }

    // Wakes every sleeper whose time has come.
    void advance(Duration duration)
    {
        std::lock_guard lock(mutex_);
        passed_ += duration;
        sleepers_.erase(sleepers_.begin(), sleepers_.upper_bound(passed_));
        changed_.notify_all();
    }

    // Waits until somebody sleeps, and gives the time until the first one wakes: Duration::max() when nobody went to
    // sleep within 10 real seconds.
    Duration waitForSleeper()
    {
        std::unique_lock lock(mutex_);
        changed_.wait_for(lock, std::chrono::seconds(10), [&] { return !sleepers_.empty(); });
        return sleepers_.empty() ? Duration::max() : *sleepers_.begin() - passed_;
    }

private:
    Time const start_;
    mutable std::mutex mutex_; // guards what follows
    std::condition_variable_any changed_;
    Duration passed_ {};
    std::multiset<Duration> sleepers_; // when each wakes; advance() removes those it wakes
};

} // namespace zelvik::testing
