#include "containers/run_loop.h"

#include "base/text.h"

#include <algorithm>
#include <atomic>
#include <thread>

namespace zelvik::containers {

using namespace std::chrono_literals;

namespace {

constexpr std::string_view completionMarker = "<promise>COMPLETE</promise>";
constexpr std::string_view completionInstruction
    = "When, and only when, the task is fully complete, print exactly the following line, on its own line, as your "
      "final output:";

// Finds the completion marker in a tool's output.
class MarkerSearch {
public:
    void add(std::string_view line)
    {
        // Some tools print their prompt, which has the marker after the instruction.
        bool const isInstruction = line.find(completionInstruction) != std::string_view::npos;
        if (!isInstruction && !afterInstruction_ && line.find(completionMarker) != std::string_view::npos)
            found_ = true;
        afterInstruction_ = isInstruction;
    }
    bool found() const { return found_; }

private:
    bool found_ = false;
    bool afterInstruction_ = false; // the previous line was the instruction
};

// The context of one iteration, which is cancelled when the tool has been silent for too long.
class IdleWatchdog {
public:
    IdleWatchdog(Context const& caller, Duration timeout, std::function<SteadyTime()> const& lastRequest, Clock& clock)
        : iteration_(caller)
        , timeout_(timeout)
        , lastRequest_(lastRequest)
        , clock_(clock)
        , lastActivity_(clock.steadyNow())
        , thread_([this] { watch(); })
    {
    }
    ~IdleWatchdog() { iteration_.cancel(); }

    Context const& context() const { return iteration_.context(); }
    void touch() { lastActivity_ = clock_.steadyNow(); }
    bool timedOut() const { return timedOut_; }

private:
    void watch()
    {
        auto const interval = std::clamp<Duration>(timeout_ / 4, 50ms, 15s);
        while (clock_.sleep(context(), interval)) {
            auto const lastSign = std::max(lastActivity_.load(), lastRequest_ ? lastRequest_() : SteadyTime());
            if (clock_.steadyNow() - lastSign <= timeout_)
                continue;
            timedOut_ = true;
            iteration_.cancel();
        }
    }

    Cancellation iteration_;
    Duration const timeout_;
    std::function<SteadyTime()> const& lastRequest_;
    Clock& clock_;
    std::atomic<SteadyTime> lastActivity_;
    std::atomic<bool> timedOut_ = false;
    std::jthread thread_; // last, because it uses the others
};

} // namespace

LoopResult RunLoop(Context const& context, LoopOpts const& options, IterationFunc const& run,
    std::function<void(std::string_view)> const& emit, Clock& clock)
{
    auto const iterations = options.MaxIterations > 0
        ? int(std::min<std::int64_t>(options.MaxIterations, MaxIterationsCeiling))
        : DefaultMaxIterations;
    auto const idleTimeout = options.IdleTimeout > Duration::zero() ? options.IdleTimeout : DefaultIdleTimeout;

    for (int iteration = 1; iteration <= iterations; ++iteration) {
        if (context.ended())
            return { .Iterations = iteration - 1, .Stopped = true };
        if (emit)
            emit(fmt::format("\n[sandbox] iteration {}/{}\n", iteration, iterations));

        MarkerSearch marker;
        IdleWatchdog watchdog(context, idleTimeout, options.LastRequest, clock);
        auto const result = run(watchdog.context(), iteration, [&](std::string_view line) {
            watchdog.touch();
            marker.add(line);
        });

        if (marker.found())
            return { .Iterations = iteration, .Completed = true };
        if (watchdog.timedOut())
            return { .Iterations = iteration, .Err = fail(ErrIdleTimeout).error() };
        if (context.ended())
            return { .Iterations = iteration, .Stopped = true };
        if (!result)
            return { .Iterations = iteration, .Err = result.error() };
    }
    return { .Iterations = iterations,
        .Err = Error(fmt::format("sandbox: the agent did not signal completion within {} iterations", iterations)) };
}

bool IsCompletionMarker(std::string_view line)
{
    return text::trim(line) == completionMarker;
}

std::string IterationPrompt(std::string_view task, int iteration)
{
    std::string prompt;
    if (iteration > 1)
        prompt = "Continue working on the task below: review what has already been changed in the working tree, and "
                 "finish the remaining work.\n\n";
    // The task can hold the answer of an earlier run with its marker, and some tools print their prompt.
    prompt += fmt::format("TASK:\n{}\n\n", text::trim(text::replaceAll(std::string(task), completionMarker, "")));
    prompt += fmt::format("{}\n{}\n", completionInstruction, completionMarker);
    prompt += "If work remains, describe what is left instead of printing that line.\n"
              "Do not run git commit or git push: your changes in the working tree are collected automatically.\n";
    return prompt;
}

} // namespace zelvik::containers
