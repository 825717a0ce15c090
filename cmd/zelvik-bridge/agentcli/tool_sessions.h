// The coding tools' own sessions, by conversation, so that a later turn can resume them. They last as long as the
// process.
#pragma once

#include <map>
#include <mutex>
#include <string>
#include <string_view>

namespace zelvik::agentcli {

// Thread-safe.
class ToolSessions {
public:
    std::string get(std::string_view key) const // empty if there is none
    {
        std::lock_guard lock(mutex_);
        auto const found = sessions_.find(key);
        return found == sessions_.end() ? "" : found->second;
    }

    void set(std::string key, std::string sessionId)
    {
        std::lock_guard lock(mutex_);
        sessions_[std::move(key)] = std::move(sessionId);
    }

    // Does nothing if a newer session has taken the key.
    void forget(std::string_view key, std::string_view sessionId)
    {
        std::lock_guard lock(mutex_);
        if (auto const found = sessions_.find(key); found != sessions_.end() && found->second == sessionId)
            sessions_.erase(found);
    }

private:
    mutable std::mutex mutex_; // guards sessions_
    std::map<std::string, std::string, std::less<>> sessions_;
};

} // namespace zelvik::agentcli
