// The sessions that the Claude helper runs for one provider instance.
#pragma once

#include "base/queue.h"
#include "base/text.h"
#include "services/airuntime/adapters/claude/native_protocol.h"

#include <limits>

namespace zelvik::airuntime::claude {

// A session is known by its segment first, and by its reference as soon as the helper names one.
class OpenSessions {
public:
    struct Session {
        std::string segment;
        std::string reference; // guarded by the table's mutex
        // Nobody can read before the session is handed out, so until then there is no limit.
        std::shared_ptr<Queue<NativeEvent>> events
            = std::make_shared<Queue<NativeEvent>>(std::numeric_limits<std::size_t>::max());
    };
    using Pointer = std::shared_ptr<Session>;

    Pointer add(std::string const& segment) // null when the segment has a session
    {
        std::lock_guard lock(mutex_);
        auto const session = std::make_shared<Session>(Session { .segment = segment });
        return sessions_.try_emplace(segment, session).second ? session : nullptr;
    }

    // Returns the session's reference, which is this one unless it has one already.
    std::string name(Session& session, std::string_view reference)
    {
        std::lock_guard lock(mutex_);
        if (session.reference.empty())
            session.reference = text::trim(reference);
        return session.reference;
    }

    Pointer find(std::string_view segment) const
    {
        std::lock_guard lock(mutex_);
        auto const found = sessions_.find(segment);
        return found == sessions_.end() ? nullptr : found->second;
    }

    void close(Session const& session)
    {
        std::lock_guard lock(mutex_);
        session.events->close();
        if (auto const found = sessions_.find(session.segment);
            found != sessions_.end() && found->second.get() == &session)
            sessions_.erase(found);
    }

    void closeReference(std::string_view reference)
    {
        std::lock_guard lock(mutex_);
        std::erase_if(sessions_, [&](auto const& entry) {
            if (reference.empty() || entry.second->reference != reference)
                return false;
            entry.second->events->close();
            return true;
        });
    }

    void closeAll()
    {
        std::lock_guard lock(mutex_);
        for (auto const& [segment, session] : sessions_)
            session->events->close();
        sessions_.clear();
    }

private:
    mutable std::mutex mutex_;                             // guards what follows
    std::map<std::string, Pointer, std::less<>> sessions_; // by segment
};

} // namespace zelvik::airuntime::claude
