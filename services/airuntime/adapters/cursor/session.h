// One turn on the agent, and the table of the running ones.
#pragma once

#include "services/airuntime/adapters/cursor/acp.h"
#include "services/airuntime/emitter.h"
#include "services/airuntime/open_requests.h"
#include "services/airuntime/session_table.h"

#include <atomic>
#include <optional>

namespace zelvik::airuntime::cursor {

inline constexpr ErrorKind errSegmentNotActive { "Cursor execution segment is not active" };
inline constexpr ErrorKind errInteractionNotPending { "Cursor interaction request is not pending for this session" };

struct PendingApproval {
    json::Raw rpcId;
    std::string action;
    std::vector<PermissionOption> options;
};

// The questions of one request, which is answered when the last of them is.
class QuestionGroup {
public:
    QuestionGroup(json::Raw id, std::vector<std::string> questionIds)
        : rpcId(std::move(id))
        , questionIds_(std::move(questionIds))
    {
    }

    json::Raw const rpcId;

    // Returns all answers once there is one to every question.
    std::optional<json::Object> addAnswer(std::string const& questionId, std::string_view answer);

private:
    std::vector<std::string> const questionIds_;
    std::mutex mutex_; // guards answers_
    json::Object answers_;
};

struct PendingQuestion {
    std::string prompt;
    std::shared_ptr<QuestionGroup> group;
};

class Session {
public:
    // The turn ends with the context. The clean-up, which is optional, runs once, when the session closes.
    Session(Context const&, airuntimeprotocol::ExecutionRequest, std::string eventIdPrefix, Clock const&,
        std::function<void()> cleanup);
    ~Session() { close(); }

    airuntimeprotocol::ExecutionRequest const request;
    std::string nativeId; // the agent's id of the session; doesn't change once the session is in the table
    std::atomic<bool> prompted = false; // until then the agent only repeats the history of a loaded session
    Emitter events;
    OpenRequests<PendingApproval> approvals { errInteractionNotPending };
    OpenRequests<PendingQuestion> questions { errInteractionNotPending };

    Context const& context() const { return cancellation_.context(); }
    void cancel() { cancellation_.cancel(); }

    // Waits for room in the queue, but not longer than the turn lasts.
    void emit(std::string kind, airuntimeprotocol::EventData data)
    {
        events.emit(context(), std::move(kind), std::move(data));
    }

    void setToolName(std::string const& callId, std::string name);
    std::optional<std::string> toolName(std::string const& callId) const;

    // The answer so far, as the agent sent it.
    void appendMessage(std::string_view text);
    std::string takeMessage();

    // Ends the event stream.
    void close();
    Result<> waitUntilClosed(Context const&);

private:
    Cancellation cancellation_;
    std::function<void()> const cleanup_;
    std::once_flag cleanedUp_;
    Queue<bool> closed_ { 0 }; // never holds a value

    mutable std::mutex mutex_; // guards what follows
    std::map<std::string, std::string> toolNames_;
    std::string message_;
};

using Sessions = SessionTable<Session>;

std::shared_ptr<Session> findByNativeId(Sessions const&, std::string_view nativeId);

// For messages that name only a tool call: the session that the call belongs to, else the only session there is.
std::shared_ptr<Session> findByToolOrOnly(Sessions const&, std::string const& callId);

} // namespace zelvik::airuntime::cursor
