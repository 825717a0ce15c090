// The running sessions of an adapter, by segment id.
#pragma once

#include <algorithm>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

namespace zelvik::airuntime {

template <class Session>
class SessionTable {
public:
    using Pointer = std::shared_ptr<Session>;

    // False when the segment has a session already.
    bool add(std::string const& segmentId, Pointer session)
    {
        std::lock_guard lock(mutex_);
        return sessions_.try_emplace(segmentId, std::move(session)).second;
    }

    // Returns the session that the segment had before, if any.
    Pointer replace(std::string const& segmentId, Pointer session)
    {
        std::lock_guard lock(mutex_);
        return std::exchange(sessions_[segmentId], std::move(session));
    }

    // Does nothing when the segment has another session by now.
    void remove(std::string_view segmentId, Session const& session)
    {
        std::lock_guard lock(mutex_);
        if (auto const entry = sessions_.find(segmentId); entry != sessions_.end() && entry->second.get() == &session)
            sessions_.erase(entry);
    }

    Pointer find(std::string_view segmentId) const // null if there is none
    {
        std::lock_guard lock(mutex_);
        auto const entry = sessions_.find(segmentId);
        return entry == sessions_.end() ? nullptr : entry->second;
    }

    // The first for which the function is true, or null. No lock is held while it runs.
    template <class Matches>
    Pointer findIf(Matches const& matches) const
    {
        auto const sessions = all();
        auto const found = std::ranges::find_if(sessions, [&](Pointer const& session) { return matches(*session); });
        return found == sessions.end() ? nullptr : *found;
    }

    std::vector<Pointer> all() const
    {
        std::lock_guard lock(mutex_);
        std::vector<Pointer> sessions;
        for (auto const& [segmentId, session] : sessions_)
            sessions.push_back(session);
        return sessions;
    }

private:
    mutable std::mutex mutex_; // guards sessions_
    std::map<std::string, Pointer, std::less<>> sessions_;
};

} // namespace zelvik::airuntime
