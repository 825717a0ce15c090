// A fake clock that only advances when a test calls advance().
//
//     std::jthread loop([&] { runSyncLoop(context, clock); });
//     EXPECT_EQ(clock.waitForSleeper(), 300s);
//     clock.advance(300s); // the loop continues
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
        return start_ + elapsed_;
    }

    SteadyTime steadyNow() const override
    {
        std::lock_guard lock(mutex_);
        return SteadyTime(std::chrono::hours(1) + elapsed_);
    }

    Result<> sleep(Context const& context, Duration duration) override
    {
        std::unique_lock lock(mutex_);
        auto const wake = elapsed_ + duration;
        if (duration > Duration::zero()) {
            auto const self = sleepers_.insert(wake);
            changed_.notify_all();
            auto const awake = [&] { return elapsed_ >= wake; };
            bool const slept = context.deadline()
                ? changed_.wait_until(lock, context.stopToken(), *context.deadline(), awake)
                : changed_.wait(lock, context.stopToken(), awake);
            if (!slept)
                sleepers_.erase(self);
        }
        return context.check();
    }

    // Wakes every sleeper whose wake time has been reached.
    void advance(Duration duration)
    {
        std::lock_guard lock(mutex_);
        elapsed_ += duration;
        sleepers_.erase(sleepers_.begin(), sleepers_.upper_bound(elapsed_));
        changed_.notify_all();
    }

    // Waits until a thread is in sleep() and returns the time until the earliest one wakes, or Duration::max() after 60
    // real seconds without a sleeper.
    Duration waitForSleeper()
    {
        std::unique_lock lock(mutex_);
        changed_.wait_for(lock, std::chrono::seconds(60), [&] { return !sleepers_.empty(); });
        return sleepers_.empty() ? Duration::max() : *sleepers_.begin() - elapsed_;
    }

private:
    Time const start_;
    mutable std::mutex mutex_; // guards what follows
    std::condition_variable_any changed_;
    Duration elapsed_ {};
    std::multiset<Duration> sleepers_; // wake times; advance() removes those it reaches
};

} // namespace zelvik::testing
