// The calls to a child process that wait for their reply.
#pragma once

#include "base/queue.h"

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

namespace zelvik::airuntime {

template <class Reply>
class PendingReplies {
public:
    // Calls fail with this error after end().
    explicit PendingReplies(ErrorKind const& ended)
        : ended_(ended)
    {
    }

    // Register the call before its request is written, so that a fast reply is not missed.
    Result<std::shared_ptr<Queue<Reply>>> add(std::string id)
    {
        std::lock_guard lock(mutex_);
        if (isEnded_)
            return fail(ended_);
        return waiting_[std::move(id)] = std::make_shared<Queue<Reply>>(1);
    }

    // Waits for the reply. A later one is dropped when the context ends first.
    Result<Reply> wait(Context const& context, std::string const& id, Queue<Reply>& reply)
    {
        auto received = reply.pop(context);
        std::lock_guard lock(mutex_);
        waiting_.erase(id);
        if (!received && received.error().is(Cause::Closed))
            return fail(ended_);
        return received;
    }

    void remove(std::string const& id)
    {
        std::lock_guard lock(mutex_);
        waiting_.erase(id);
    }

    // Never waits. Does nothing when no call has this id.
    void deliver(std::string const& id, Reply reply)
    {
        std::lock_guard lock(mutex_);
        if (auto const call = waiting_.find(id); call != waiting_.end())
            call->second->tryPush(std::move(reply));
    }

    // Fails every waiting and later call.
    void end()
    {
        std::lock_guard lock(mutex_);
        isEnded_ = true;
        for (auto const& [id, reply] : waiting_)
            reply->close();
    }

    bool hasEnded() const
    {
        std::lock_guard lock(mutex_);
        return isEnded_;
    }

private:
    ErrorKind const& ended_;
    mutable std::mutex mutex_; // guards what follows
    std::map<std::string, std::shared_ptr<Queue<Reply>>> waiting_;
    bool isEnded_ = false;
};

} // namespace zelvik::airuntime
