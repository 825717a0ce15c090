// The first exchange with a tool's process. The first caller makes it, and its outcome holds as long as the process:
// one that has failed, or whose caller gave up, needs a new process.
#pragma once

#include "base/keyed_lock.h"

#include <atomic>
#include <optional>

namespace zelvik::airuntime {

template <class T>
class Handshake {
public:
    template <class Make>
    Result<T> get(Context const& context, Make const& make)
    {
        auto const guard = TRY(making_.acquire(context, ""));
        if (!outcome_) {
            outcome_ = make(context);
            hasFailed_ = !*outcome_;
        }
        return *outcome_;
    }

    bool hasFailed() const { return hasFailed_; } // never waits

private:
    KeyedLock making_;
    std::optional<Result<T>> outcome_; // guarded by making_
    std::atomic<bool> hasFailed_ = false;
};

} // namespace zelvik::airuntime
