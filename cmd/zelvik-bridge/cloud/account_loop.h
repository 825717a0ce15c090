// Background work for the signed-in account.
#pragma once

#include "base/context.h"

#include <mutex>

namespace zelvik::cloud {

class AccountLoop {
public:
    // Calls `work` again and again until the context ends. The work's own context also ends with the next sign-in, so
    // that it neither waits for the old account's requests nor sleeps; it returns only when that context has ended.
    void run(Context const& context, std::function<void(Context const&)> const& work)
    {
        while (!context.ended()) {
            auto const current = std::make_shared<Cancellation>(context);
            {
                std::lock_guard lock(mutex_);
                current_ = current;
            }
            work(current->context());
        }
    }

    void onSignedIn()
    {
        std::unique_lock lock(mutex_);
        auto const current = current_;
        lock.unlock();
        if (current)
            current->cancel();
    }

private:
    std::mutex mutex_; // guards current_
    std::shared_ptr<Cancellation> current_;
};

} // namespace zelvik::cloud
