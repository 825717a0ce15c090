// Whether somebody uses a program that runs in the background. Its owner ends it once it is idle, to free its memory.
#pragma once

#include "base/clock.h"

#include <atomic>
#include <memory>

namespace zelvik {

// Thread-safe. The clock must outlive every hold.
class Usage {
public:
    explicit Usage(Clock const& clock)
        : clock_(clock)
    {
    }

    void touch() { lastUsedAt_ = clock_.steadyNow(); }

    // In use for as long as a copy of the result exists, which may outlive the program's owner.
    static std::shared_ptr<void> hold(std::shared_ptr<Usage> const& usage)
    {
        ++usage->holds_;
        return { usage.get(), [usage](void*) {
                    usage->touch(); // first, so that nobody sees it released and unused
                    --usage->holds_;
                } };
    }

    bool isHeld() const { return holds_ > 0; }
    bool isIdle() const { return !isHeld() && clock_.steadyNow() - lastUsedAt_.load() > idleTimeout; }

private:
    static constexpr auto idleTimeout = std::chrono::minutes(5);

    Clock const& clock_;
    std::atomic<SteadyTime> lastUsedAt_ {};
    std::atomic<int> holds_ = 0;
};

} // namespace zelvik
