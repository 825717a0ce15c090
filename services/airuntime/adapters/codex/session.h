// One turn on a Codex thread: turns what Codex reports about it into events, and keeps the requests that wait for the
// user. Thread-safe. Only the functions whose names begin with "wait" wait.
#pragma once

#include "services/airuntime/adapters/codex/answer_text.h"
#include "services/airuntime/adapters/codex/interactions.h"
#include "services/airuntime/adapters/codex/sub_agents.h"
#include "services/airuntime/emitter.h"
#include "services/airuntime/open_requests.h"
#include "services/airuntime/rpc_transport.h"

namespace zelvik::airuntime::codex {

class Session {
public:
    // `cleanUp` runs once, when the session is closed; it may be empty.
    Session(Context const& caller, airuntimeprotocol::ExecutionRequest, std::string threadId, bool resumed,
        std::string eventIdPrefix, std::function<void()> cleanUp, Clock const&);

    std::string const& segmentId() const { return request_.SegmentID; }
    std::string const& threadId() const { return threadId_; }
    std::string turnId() const;

    // Ends with the caller's context, on cancel(), and when the session is closed. After that nothing is reported.
    Context const& context() const { return cancellation_.context(); }
    void cancel() { cancellation_.cancel(); }

    // Call it once, when the turn runs: until then the queue has no limit.
    airuntimeprotocol::EventStream takeStream();

    // ---- Messages of Codex

    // Until the id of the turn is known, every message about the thread is kept.
    bool hold(RPCMessage const&, Subject const&);

    // Sets the turn's id and returns the messages that were kept. Call it until it returns none: from then on nothing
    // is kept any more.
    std::vector<RPCMessage> bindTurn(std::string const& turnId);

    // Whether a message is about this turn or one of its sub-agents.
    bool owns(Subject const&) const;

    void handleNotification(RPCMessage const&, Subject const&);

    // The request ids of Codex repeat from thread to thread, so each session keeps its own requests.
    void addApproval(std::string_view action, std::string const& thread, RPCMessage const&, ServerRequest const&);
    void addQuestion(RPCMessage const&, ServerRequest const&);
    OpenRequests<PendingRequest>& requests() { return requests_; }

    // ---- The end

    std::map<std::string, std::string> subAgentTurns() const; // as in SubAgents

    bool isOver() const; // the turn has ended; nothing more is reported

    // Reports the turn's end, with the whole answer. Only the first report counts.
    void complete(Turn const&);
    void completeWithError(std::string message);

    // Ends the event stream; without a report of the turn's end, the reader takes the turn as cut off.
    void close();

    // Codex refuses to interrupt a turn that hasn't started yet.
    void waitUntilStarted(Context const& context) { (void)started_.pop(context); }
    void waitUntilClosed(Context const& context) { (void)closed_.pop(context); }

private:
    using Handler = void (Session::*)(RPCMessage const&, Subject const&, Item const&);
    static Handler handlerOf(std::string_view method);

    // These need mutex_.
    void onTurnStarted(RPCMessage const&, Subject const&, Item const&);
    void onMessageDelta(RPCMessage const&, Subject const&, Item const&);
    void onItemStarted(RPCMessage const&, Subject const&, Item const&);
    void onItemCompleted(RPCMessage const&, Subject const&, Item const&);
    void onPlanDelta(RPCMessage const&, Subject const&, Item const&);
    void onPlanUpdated(RPCMessage const&, Subject const&, Item const&);
    void onReasoning(RPCMessage const&, Subject const&, Item const&);
    void onUsage(RPCMessage const&, Subject const&, Item const&);
    void onWarning(RPCMessage const&, Subject const&, Item const&);
    void onError(RPCMessage const&, Subject const&, Item const&);
    void emitReasoning(std::size_t length);
    void emit(std::string kind, airuntimeprotocol::EventData);

    airuntimeprotocol::ExecutionRequest const request_;
    std::string const threadId_;
    Cancellation cancellation_;
    Emitter emitter_;
    Queue<bool> started_ { 0 }; // these two never hold a value; they are closed when it has happened
    Queue<bool> closed_ { 0 };
    OpenRequests<PendingRequest> requests_ { errInteractionNotPending };

    mutable std::mutex mutex_; // guards what follows
    std::function<void()> cleanUp_;
    std::string turnId_;
    bool isBinding_ = true; // the turn's id is not known yet, or kept messages are still being handled
    bool awaitsTurnStart_;  // on a resumed thread, messages without a turn id can be about an earlier turn
    bool isOver_ = false;
    std::vector<RPCMessage> held_;
    AnswerText answer_;
    AnswerText fullAnswer_; // the same, not sanitised
    std::string reasoning_; // the start of a word
    SubAgents subAgents_;
    std::map<std::pair<std::string, std::string>, std::vector<std::string>> changedPaths_; // by thread and item id
};

} // namespace zelvik::airuntime::codex
