// The interface that every AI provider implements.
#pragma once

#include "lib/airuntimeprotocol/event_stream.h"
#include "lib/airuntimeprotocol/execution_request.h"
#include "lib/airuntimeprotocol/provider_instance.h"

namespace zelvik::airuntimeprotocol {

struct ApprovalResolution {
    std::string RequestID;
    std::string Decision; // "allow" or "deny"
    std::string Scope;    // "once" or "session"

    static constexpr auto fields = json::fields(json::field("requestId", &ApprovalResolution::RequestID),
        json::field("decision", &ApprovalResolution::Decision), json::optional("scope", &ApprovalResolution::Scope));
};

struct QuestionResolution {
    std::string RequestID;
    std::string Answer;

    static constexpr auto fields = json::fields(
        json::field("requestId", &QuestionResolution::RequestID), json::field("answer", &QuestionResolution::Answer));
};

// A running turn.
struct SessionHandle {
    std::string NativeSessionRef; // the provider's own session id; empty when it has none
    EventStream Events;
};

// Every operation may be called from several threads at once. One that the provider doesn't support fails and says so.
class Adapter {
public:
    virtual ~Adapter() = default;

    // The instance with its current health and models.
    virtual Result<ProviderInstance> Describe(Context const&) = 0;

    // Ends the segment's running turn early, at the user's request.
    virtual Result<> Interrupt(Context const&, std::string_view segmentId) = 0;

    virtual Result<> ResolveApproval(Context const&, std::string_view segmentId, ApprovalResolution const&) = 0;
    virtual Result<> ResolveQuestion(Context const&, std::string_view segmentId, QuestionResolution const&) = 0;

    // Runs a turn in the provider session that ResumeCursor names, or in a new one. The turn ends with the context.
    virtual Result<SessionHandle> Resume(Context const&, ExecutionRequest const&) = 0;
    virtual Result<SessionHandle> Start(Context const&, ExecutionRequest const&) = 0;

    // Adds input to the segment's running turn.
    virtual Result<> Steer(Context const&, std::string_view segmentId, std::string_view input) = 0;

    // Ends the segment's running turn because its caller gives up. Pass a context that outlives the turn's.
    virtual Result<> Stop(Context const&, std::string_view segmentId) = 0;

    // Whether the provider's process can still serve turns: it runs, and has accepted us. Never waits. The caller
    // replaces an adapter that says no.
    virtual bool IsUsable() const { return true; }

    // Ends the provider's process, which nobody has used for some time. Returns false if the process must go on because
    // it runs a command in the background, such as a server that the user wanted. The next call may start a new
    // process; an adapter that can't do that is no longer usable.
    virtual bool EndIdleProcess() { return Close().has_value(); }

    // Called when the registry is emptied. Only an adapter that owns processes needs it.
    virtual Result<> Close() { return {}; }
};

} // namespace zelvik::airuntimeprotocol
