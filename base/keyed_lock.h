// One lock per key, such as a file's path. Waiting for it can be cancelled.
#pragma once

#include "base/context.h"

#include <condition_variable>
#include <mutex>
#include <set>
#include <string>

namespace zelvik {

class KeyedLock {
public:
    using Guard = std::shared_ptr<void>; // releases the key when its last copy is destroyed

    // Waits until the key is free. Fails when the context ends first. The KeyedLock must outlive the guard.
    Result<Guard> acquire(Context const& context, std::string const& key)
    {
        std::unique_lock lock(mutex_);
        auto const isFree = [&] { return !held_.contains(key); };
        auto const deadline = context.deadline();
        if (!(deadline ? released_.wait_until(lock, context.stopToken(), *deadline, isFree)
                       : released_.wait(lock, context.stopToken(), isFree)))
            return fail(context.check().error());
        held_.insert(key);
        return Guard(this, [key](KeyedLock* self) { self->release(key); });
    }

private:
    void release(std::string const& key)
    {
        std::lock_guard lock(mutex_);
        held_.erase(key);
        released_.notify_all();
    }

    std::mutex mutex_; // guards held_
    std::condition_variable_any released_;
    std::set<std::string> held_;
};

} // namespace zelvik
