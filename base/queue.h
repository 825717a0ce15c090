// A bounded queue between threads.
#pragma once

#include "base/context.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <utility>

namespace zelvik {

template <class T>
class Queue {
public:
    explicit Queue(std::size_t capacity)
        : capacity_(capacity)
    {
    }

    // Waits for room. False when the queue is closed or the context ends while it is full; the value is then dropped.
    bool push(Context const& context, T value)
    {
        std::unique_lock lock(mutex_);
        if (!waitFor(lock, context, [&] { return closed_ || values_.size() < capacity_; }) || closed_)
            return false;
        values_.push_back(std::move(value));
        changed_.notify_all();
        return true;
    }

    // Never waits: a full or closed queue drops the value and answers false.
    bool tryPush(T value)
    {
        std::lock_guard lock(mutex_);
        if (closed_ || values_.size() >= capacity_)
            return false;
        values_.push_back(std::move(value));
        changed_.notify_all();
        return true;
    }

    // Waits for a value. A closed queue still hands out what it holds, then fails with Cause::Closed; the end of the
    // context fails with its own cause.
    Result<T> pop(Context const& context)
    {
        std::unique_lock lock(mutex_);
        waitFor(lock, context, [&] { return closed_ || !values_.empty(); });
        if (values_.empty()) {
            if (closed_)
                return fail(Error("queue closed", Cause::Closed));
            return fail(context.check().error());
        }
        T value = std::move(values_.front());
        values_.pop_front();
        changed_.notify_all();
        return value;
    }

    // Takes what is there, without waiting.
    std::deque<T> drain()
    {
        std::lock_guard lock(mutex_);
        changed_.notify_all();
        return std::exchange(values_, {});
    }

    // Both ends may close: a writer that is done, or a reader that goes away and so releases waiting writers.
    void close()
    {
        std::lock_guard lock(mutex_);
        closed_ = true;
        changed_.notify_all();
    }

private:
    template <class Ready>
    bool waitFor(std::unique_lock<std::mutex>& lock, Context const& context, Ready ready)
    {
        if (auto const deadline = context.deadline())
            return changed_.wait_until(lock, context.stopToken(), *deadline, ready);
        return changed_.wait(lock, context.stopToken(), ready);
    }

    std::size_t const capacity_;
    std::mutex mutex_; // guards what follows
    std::condition_variable_any changed_;
    std::deque<T> values_;
    bool closed_ = false;
};

} // namespace zelvik
