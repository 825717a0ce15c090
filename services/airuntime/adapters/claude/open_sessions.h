// The sessions that the Claude helper runs for one provider instance.
#pragma once

#include "base/queue.h"
#include "base/text.h"
#include "services/airuntime/adapters/claude/native_protocol.h"
#include "services/airuntime/session_table.h"

#include <limits>

namespace zelvik::airuntime::claude {

// A session is known by its segment first, and by its reference as soon as the helper names one.
class OpenSessions {
public:
    struct Session {
        std::string segment;
        std::string reference = {}; // guarded by OpenSessions::mutex_
        // Nobody can read before the session is handed out, so until then there is no limit.
        std::shared_ptr<Queue<NativeEvent>> events
            = std::make_shared<Queue<NativeEvent>>(std::numeric_limits<std::size_t>::max());
    };
    using Pointer = std::shared_ptr<Session>;

    Pointer add(std::string const& segment) // null when the segment has a session
    {
        auto session = std::make_shared<Session>(Session { .segment = segment });
        return sessions_.add(segment, session) ? session : nullptr;
    }

    // Returns the session's reference, which is this one unless it has one already.
    std::string name(Session& session, std::string_view reference)
    {
        std::lock_guard lock(mutex_);
        if (session.reference.empty())
            session.reference = text::trim(reference);
        return session.reference;
    }

    Pointer find(std::string_view segment) const { return sessions_.find(segment); }

    void close(Session const& session)
    {
        sessions_.remove(session.segment, session); // first: who sees the end may start the segment's next session
        session.events->close();
    }

    void closeReference(std::string_view reference)
    {
        for (auto const& session : sessions_.all()) {
            if (!reference.empty() && name(*session, "") == reference)
                close(*session);
        }
    }

    void closeAll()
    {
        for (auto const& session : sessions_.all())
            close(*session);
    }

private:
    SessionTable<Session> sessions_;
    std::mutex mutex_; // guards the references
};

} // namespace zelvik::airuntime::claude
