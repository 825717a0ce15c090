// How work is told to stop. A Context is handed down through every call that can wait; a Cancellation makes a child
// that can be ended by itself, and a deadline makes a child that ends by the clock. The end of a parent is the end of
// all its children, and it wakes every wait: queue, timer, socket, child process, standard input.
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
    // Never ends. The root of a program's tree, and of work that must outlive whoever asked for it.
    static Context background();

    Context withDeadline(SteadyTime deadline) const;
    Context withTimeout(Duration limit) const { return withDeadline(SteadyClock::now() + limit); }

    bool ended() const { return cancelled() || deadlineExceeded(); }
    bool cancelled() const { return stop_.stop_requested(); }
    bool deadlineExceeded() const { return deadline_ && SteadyClock::now() >= *deadline_; }

    // Fails with Cause::Cancelled or Cause::DeadlineExceeded once the context has ended.
    Result<> check() const;

    std::optional<SteadyTime> deadline() const { return deadline_; }

    // For waits: std::condition_variable_any takes it together with deadline(). It is stopped by a cancellation, never
    // by the deadline, so whoever waits must look at both.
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

// Owns a child context that can be ended by itself. It ends with its parent, with cancel(), and with this object.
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
    std::stop_callback<std::function<void()>> parentEnds_;
};

// Runs a function when a context is cancelled (at once when it already is), on the thread that cancels. The function
// must be short and must not wait. A deadline alone does not run it.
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
