// The source of time. Code that waits for minutes or compares dates takes a Clock, so that tests can advance it.
#pragma once

#include "base/context.h"

#include <chrono>

namespace zelvik {

using Time = std::chrono::sys_time<std::chrono::nanoseconds>; // UTC

class Clock {
public:
    virtual ~Clock() = default;

    virtual Time now() const = 0;
    virtual SteadyTime steadyNow() const = 0;             // for measuring how long something took
    virtual Result<> sleep(Context const&, Duration) = 0; // fails when the context ends first
};

Clock& systemClock();

} // namespace zelvik
