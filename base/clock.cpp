/*
 * Supplies the real clock: system time for dates, steady time for measuring, and a sleep that the
 * context can cut short.
 */
#include "base/clock.h"

namespace zelvik {

Clock& systemClock()
{
    struct SystemClock final : Clock {
        Time now() const override { return std::chrono::system_clock::now(); }
        SteadyTime steadyNow() const override { return SteadyClock::now(); }
        Result<> sleep(Context const& context, Duration duration) override { return context.sleep(duration); }
    };
    static SystemClock clock;
    return clock;
}

} // namespace zelvik
