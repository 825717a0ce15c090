// Starts a coding tool again and again until it says that its task is done.
#pragma once

#include "base/clock.h"
#include "containers/engine_program.h"

#include <optional>

namespace zelvik::containers {

inline constexpr int DefaultMaxIterations = 5;
inline constexpr int MaxIterationsCeiling = 10;
inline constexpr Duration DefaultIdleTimeout = std::chrono::minutes(10);

inline constexpr ErrorKind ErrIdleTimeout { "sandbox: agent produced no output within the idle timeout" };

struct LoopOpts {
    std::int64_t MaxIterations = 0; // 0 or less means the default
    Duration IdleTimeout {};        // the longest silence of the tool; 0 or less means the default

    // When the tool has last asked its model. Some tools print nothing before their end. May be empty.
    std::function<SteadyTime()> LastRequest {};
};

struct LoopResult {
    int Iterations = 0; // that were started
    bool Completed = false;
    bool Stopped = false;     // the caller's context has ended
    std::optional<Error> Err; // why the task is not done; empty if completed or stopped
};

// Runs the tool once and passes every line of its output to the callback. Iterations are counted from 1.
using IterationFunc = std::function<Result<>(Context const&, int iteration, LineCallback const& onLine)>;

// `emit` gets progress texts for the user and may be empty.
LoopResult RunLoop(Context const&, LoopOpts const&, IterationFunc const& run,
    std::function<void(std::string_view)> const& emit, Clock& clock = systemClock());

// Whether the line of a tool's output says nothing but that the task is done.
bool IsCompletionMarker(std::string_view line);

// The task, and how to say that it is done.
std::string IterationPrompt(std::string_view task, int iteration);

} // namespace zelvik::containers
