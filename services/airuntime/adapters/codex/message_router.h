// The running sessions, and the way of each message of Codex to the session that it is about.
#pragma once

#include "services/airuntime/adapters/codex/session.h"
#include "services/airuntime/rpc_connection.h"
#include "services/airuntime/session_table.h"

namespace zelvik::airuntime::codex {

class MessageRouter {
public:
    using Diagnostic = std::function<void(std::string_view)>;

    // The diagnostic function may be empty. It gets ids, lengths and digests, but no contents.
    MessageRouter(RPCConnection&, Diagnostic);

    // Returns the session that had the segment before.
    std::shared_ptr<Session> add(std::shared_ptr<Session> const& session)
    {
        return sessions_.replace(session->segmentId(), session);
    }
    Result<std::shared_ptr<Session>> find(std::string_view segmentId) const;
    std::vector<std::shared_ptr<Session>> sessions() const { return sessions_.all(); }

    // Frees the session's segment, unless a newer session has it, and closes the session.
    void remove(std::shared_ptr<Session> const&);

    // Call it with every message, from one thread.
    void receive(RPCMessage const&);

    // Handles what has arrived since the session was added, now that the turn's id is known.
    void bindTurn(Session&, std::string const& turnId);

    template <class... Arguments>
    void log(fmt::format_string<Arguments...> format, Arguments&&... arguments) const
    {
        if (diagnostic_)
            diagnostic_(fmt::format(format, std::forward<Arguments>(arguments)...));
    }

private:
    std::shared_ptr<Session> findOwner(Subject const&) const;
    void deliver(RPCMessage const&, Subject const&);
    void deliverRequest(RPCMessage const&, Subject const&);
    void logRoute(std::string_view result, RPCMessage const&, Subject const&) const;

    RPCConnection& connection_;
    Diagnostic const diagnostic_;
    SessionTable<Session> sessions_;
};

} // namespace zelvik::airuntime::codex
