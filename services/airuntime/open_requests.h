// A tool's approvals and questions that wait for the user, by the id that the user's answer names.
#pragma once

#include "base/result.h"

#include <map>
#include <mutex>
#include <optional>
#include <string>

namespace zelvik::airuntime {

template <class Request>
class OpenRequests {
public:
    // Answers to a request that doesn't wait fail with this error.
    explicit OpenRequests(ErrorKind const& notPending)
        : notPending_(notPending)
    {
    }

    void put(std::string const& id, Request request) // replaces an older request with this id
    {
        std::lock_guard lock(mutex_);
        requests_.insert_or_assign(id, std::move(request));
    }

    std::optional<Request> find(std::string const& id) const
    {
        std::lock_guard lock(mutex_);
        auto const entry = requests_.find(id);
        return entry == requests_.end() ? std::nullopt : std::optional(entry->second);
    }

    // Passes the request to `send` and returns it. Meanwhile nobody else can answer it. When `send` fails, the request
    // waits again, so that the user can try once more.
    template <class Send>
    Result<Request> answer(std::string const& id, Send const& send)
    {
        std::unique_lock lock(mutex_);
        auto entry = requests_.extract(id);
        lock.unlock();
        if (entry.empty())
            return fail(notPending_);
        if (Result<> const sent = send(std::as_const(entry.mapped())); !sent) {
            lock.lock();
            requests_.insert(std::move(entry)); // unless the tool has asked again
            return fail(sent.error());
        }
        return std::move(entry.mapped());
    }

    std::map<std::string, Request> takeAll()
    {
        std::lock_guard lock(mutex_);
        return std::exchange(requests_, {});
    }

private:
    ErrorKind const& notPending_;
    mutable std::mutex mutex_; // guards requests_; never held while an answer is sent
    std::map<std::string, Request> requests_;
};

} // namespace zelvik::airuntime
