// A bounded queue between threads.
#pragma once

#include "base/context.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>
#include <utility>
#include <variant>
#include <vector>

namespace zelvik {

template <class T>
class Queue {
public:
    explicit Queue(std::size_t capacity)
        : capacity_(capacity)
    {
    }

    // Waits for space. Returns false and drops the value if the queue is closed, or the context ends while it is full.
    bool push(Context const& context, T value)
    {
        std::unique_lock lock(mutex_);
        if (!waitFor(lock, context, [&] { return closed_ || values_.size() < capacity_; }) || closed_)
            return false;
        values_.push_back(std::move(value));
        notifyReaders();
        return true;
    }

    // Never waits: drops the value and returns false if the queue is full or closed.
    bool tryPush(T value)
    {
        std::lock_guard lock(mutex_);
        if (closed_ || values_.size() >= capacity_)
            return false;
        values_.push_back(std::move(value));
        notifyReaders();
        return true;
    }

    // push() in two steps, for a writer that must not wait while it holds a lock of its own. The queue may then exceed
    // its capacity by one value for each such writer. Both return false when the queue is closed.
    bool waitForRoom(Context const& context)
    {
        std::unique_lock lock(mutex_);
        return waitFor(lock, context, [&] { return closed_ || values_.size() < capacity_; }) && !closed_;
    }

    bool pushIgnoringCapacity(T value)
    {
        std::lock_guard lock(mutex_);
        if (closed_)
            return false;
        values_.push_back(std::move(value));
        notifyReaders();
        return true;
    }

    // Waits for a value. A closed queue returns its remaining values, then fails with Cause::Closed. Fails with the
    // context's error when that ends.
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

    // Waits for a value of this queue or of the other one, which goes first when both have one. Fails like pop() of
    // this queue; that the other one is closed doesn't end the wait.
    template <class Other>
    Result<std::variant<T, Other>> popEither(Context const& context, Queue<Other>& other)
    {
        using Either = std::variant<T, Other>;
        Queue<bool> wakeups(1);
        Watch const watchThis(*this, wakeups);
        typename Queue<Other>::Watch const watchOther(other, wakeups);
        while (true) {
            if (auto value = other.tryPop())
                return Either(std::in_place_index<1>, *std::move(value));
            bool const wasClosed = closed();
            if (auto value = tryPop())
                return Either(std::in_place_index<0>, *std::move(value));
            if (wasClosed)
                return fail(Error("queue closed", Cause::Closed));
            TRY(wakeups.pop(context));
        }
    }

    // Never waits.
    std::optional<T> tryPop()
    {
        std::lock_guard lock(mutex_);
        if (values_.empty())
            return std::nullopt;
        std::optional<T> value = std::move(values_.front());
        values_.pop_front();
        changed_.notify_all();
        return value;
    }

    // Removes and returns all values, without waiting.
    std::deque<T> drain()
    {
        std::lock_guard lock(mutex_);
        changed_.notify_all();
        return std::exchange(values_, {});
    }

    // Either side may close: a writer that is done, or a reader that stops, which wakes blocked writers.
    void close()
    {
        std::lock_guard lock(mutex_);
        closed_ = true;
        notifyReaders();
    }

    bool closed() const
    {
        std::lock_guard lock(mutex_);
        return closed_;
    }

    // Whether push() would wait.
    bool full() const
    {
        std::lock_guard lock(mutex_);
        return !closed_ && values_.size() >= capacity_;
    }

    // Values beyond a lowered capacity stay; writers wait until there is room again.
    void setCapacity(std::size_t capacity)
    {
        std::lock_guard lock(mutex_);
        capacity_ = capacity;
        changed_.notify_all();
    }

private:
    template <class>
    friend class Queue;

    // While it lives, every push to the watched queue and its closing put a value on `wakeups`.
    class Watch {
    public:
        Watch(Queue& watched, Queue<bool>& wakeups)
            : watched_(watched)
            , wakeups_(wakeups)
        {
            std::lock_guard lock(watched_.mutex_);
            watched_.watchers_.push_back(&wakeups_);
        }
        Watch(Watch const&) = delete;
        ~Watch()
        {
            std::lock_guard lock(watched_.mutex_);
            std::erase(watched_.watchers_, &wakeups_);
        }

    private:
        Queue& watched_;
        Queue<bool>& wakeups_;
    };

    void notifyReaders()
    {
        changed_.notify_all();
        for (auto* watcher : watchers_)
            watcher->tryPush(true);
    }

    template <class Ready>
    bool waitFor(std::unique_lock<std::mutex>& lock, Context const& context, Ready ready)
    {
        if (auto const deadline = context.deadline())
            return changed_.wait_until(lock, context.stopToken(), *deadline, ready);
        return changed_.wait(lock, context.stopToken(), ready);
    }

    mutable std::mutex mutex_; // guards the fields below
    std::size_t capacity_;
    std::condition_variable_any changed_;
    std::deque<T> values_;
    bool closed_ = false;
    std::vector<Queue<bool>*> watchers_;
};

} // namespace zelvik
