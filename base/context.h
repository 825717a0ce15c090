// Cancellation and deadlines. Every call that can wait takes a Context. A Cancellation creates a child context that can
// be cancelled separately; a deadline creates one that expires. When a context ends, so do its children, and every wait
// on it returns: queue, timer, socket, child process, standard input.
#pragma once

#include "base/result.h"

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>

namespace zelvik {

using SteadyClock = std::chrono::steady_clock;
using SteadyTime = SteadyClock::time_point;
using Duration = std::chrono::nanoseconds;

class Context {
public:
    // Never ends. For the program's root context, and for work that must outlive its caller.
    static Context background();

    Context withDeadline(SteadyTime deadline) const;
    Context withTimeout(Duration timeout) const { return withDeadline(SteadyClock::now() + timeout); }

    bool ended() const { return cancelled() || deadlineExceeded(); }
    bool cancelled() const { return stop_.stop_requested(); }
    bool deadlineExceeded() const { return deadline_ && SteadyClock::now() >= *deadline_; }

    // Fails with Cause::Cancelled or Cause::DeadlineExceeded once the context has ended.
    Result<> check() const;

    std::optional<SteadyTime> deadline() const { return deadline_; }

    // For std::condition_variable_any. Only cancellation triggers it, so a wait must also use deadline().
    std::stop_token const& stopToken() const { return stop_; }

    // Waits for the given time. Fails at once when the context ends.
    Result<> sleep(Duration) const;

private:
    friend class Cancellation;
    Context(std::stop_token stop, std::optional<SteadyTime> deadline)
        : stop_(std::move(stop))
        , deadline_(deadline)
    {
    }

    std::stop_token stop_;
    std::optional<SteadyTime> deadline_;
};

// Owns a child context, which ends with its parent, on cancel(), or when this object is destroyed.
class Cancellation {
public:
    explicit Cancellation(Context const& parent);
    Cancellation(Cancellation&&) = delete;
    ~Cancellation() { cancel(); }

    Context const& context() const { return context_; }
    void cancel() { source_.request_stop(); }

private:
    std::stop_source source_;
    Context context_;
    std::stop_callback<std::function<void()>> onParentCancel_;
};

// Runs a callback when a context is cancelled (immediately if it already is), on the cancelling thread. The callback
// must be short and must not block. An expired deadline does not run it.
class OnCancel {
public:
    OnCancel(Context const& context, std::function<void()> function)
        : callback_(context.stopToken(), std::move(function))
    {
    }

private:
    std::stop_callback<std::function<void()>> callback_;
};

} // namespace zelvik
