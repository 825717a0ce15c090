// The records of the app-server's protocol, with the members that this adapter reads. All may be missing.
#pragma once

#include "base/json.h"

namespace zelvik::airuntime::codex {

// ---- Replies

struct InitializeResponse {
    std::string protocolVersion;
    static constexpr auto fields = json::fields(json::field("protocolVersion", &InitializeResponse::protocolVersion));
};

struct Identified { // a thread or a turn
    std::string id;
    static constexpr auto fields = json::fields(json::field("id", &Identified::id));
};

struct ThreadResponse { // to thread/start and thread/resume
    Identified thread;
    static constexpr auto fields = json::fields(json::field("thread", &ThreadResponse::thread));
};

struct TurnResponse { // to turn/start
    Identified turn;
    static constexpr auto fields = json::fields(json::field("turn", &TurnResponse::turn));
};

struct TurnError {
    std::string message;
    static constexpr auto fields = json::fields(json::field("message", &TurnError::message));
};

struct Turn {
    std::string id;
    std::string status; // "inProgress", "completed", "interrupted" or "failed"
    std::optional<TurnError> error;
    static constexpr auto fields = json::fields(
        json::field("id", &Turn::id), json::field("status", &Turn::status), json::field("error", &Turn::error));
};

struct StoredThread {
    std::vector<json::Raw> turns;
    static constexpr auto fields = json::fields(json::field("turns", &StoredThread::turns));
};

struct ThreadReadResponse {
    StoredThread thread;
    static constexpr auto fields = json::fields(json::field("thread", &ThreadReadResponse::thread));
};

// ---- Notifications and requests

// What all messages about a turn have in common.
struct Subject {
    std::string threadId;
    std::string conversationId; // the thread, in older requests
    std::string turnId;
    std::string itemId;
    std::string delta;
    json::Raw item;
    json::Raw turn;
    static constexpr auto fields = json::fields(json::field("threadId", &Subject::threadId),
        json::field("conversationId", &Subject::conversationId), json::field("turnId", &Subject::turnId),
        json::field("itemId", &Subject::itemId), json::field("delta", &Subject::delta),
        json::field("item", &Subject::item), json::field("turn", &Subject::turn));
};

inline std::string const& threadIdOf(Subject const& subject)
{
    return subject.threadId.empty() ? subject.conversationId : subject.threadId;
}

inline std::string turnIdOf(Subject const& subject)
{
    if (!subject.turnId.empty())
        return subject.turnId;
    return json::decode<Identified>(subject.turn.text).value_or(Identified()).id;
}

struct FileChange {
    std::string path;
    json::Value kind; // an object; "move_path" in it is where an updated file goes
    static constexpr auto fields
        = json::fields(json::field("path", &FileChange::path), json::field("kind", &FileChange::kind));
};

struct Item {
    std::string id;
    std::string type;
    std::string text;
    std::string status;
    std::string tool;
    std::string server;
    json::Value command; // a text, or a list of texts
    std::string cwd;
    std::string aggregatedOutput;
    std::vector<FileChange> changes;
    std::vector<std::string> receiverThreadIds; // the sub-agents that a "collabAgentToolCall" addresses
    std::string agentThreadId;                  // the sub-agent of a "subAgentActivity"
    static constexpr auto fields = json::fields(json::field("id", &Item::id), json::field("type", &Item::type),
        json::field("text", &Item::text), json::field("status", &Item::status), json::field("tool", &Item::tool),
        json::field("server", &Item::server), json::field("command", &Item::command), json::field("cwd", &Item::cwd),
        json::field("aggregatedOutput", &Item::aggregatedOutput), json::field("changes", &Item::changes),
        json::field("receiverThreadIds", &Item::receiverThreadIds), json::field("agentThreadId", &Item::agentThreadId));
};

struct PlanStep {
    std::string step;
    std::string status;
    static constexpr auto fields
        = json::fields(json::field("step", &PlanStep::step), json::field("status", &PlanStep::status));
};

struct PlanUpdate {
    std::string explanation;
    std::vector<PlanStep> plan;
    static constexpr auto fields
        = json::fields(json::field("explanation", &PlanUpdate::explanation), json::field("plan", &PlanUpdate::plan));
};

struct TokenCounts {
    std::int64_t inputTokens = 0;
    std::int64_t outputTokens = 0;
    std::int64_t cachedInputTokens = 0;
    static constexpr auto fields = json::fields(json::field("inputTokens", &TokenCounts::inputTokens),
        json::field("outputTokens", &TokenCounts::outputTokens),
        json::field("cachedInputTokens", &TokenCounts::cachedInputTokens));
};

struct TokenUsage {
    std::optional<TokenCounts> last; // of the last request to the model
    TokenCounts total;
    std::int64_t modelContextWindow = 0;
    static constexpr auto fields = json::fields(json::field("last", &TokenUsage::last),
        json::field("total", &TokenUsage::total), json::field("modelContextWindow", &TokenUsage::modelContextWindow));
};

struct TokenUsageUpdate {
    TokenUsage tokenUsage;
    static constexpr auto fields = json::fields(json::field("tokenUsage", &TokenUsageUpdate::tokenUsage));
};

struct Warning {
    std::string message;
    static constexpr auto fields = json::fields(json::field("message", &Warning::message));
};

struct ErrorReport {
    TurnError error;
    bool willRetry = false;
    static constexpr auto fields
        = json::fields(json::field("error", &ErrorReport::error), json::field("willRetry", &ErrorReport::willRetry));
};

struct QuestionOption {
    std::string label;
    static constexpr auto fields = json::fields(json::field("label", &QuestionOption::label));
};

struct Question {
    std::string id;
    std::string question;
    std::string header;
    std::vector<QuestionOption> options;
    static constexpr auto fields
        = json::fields(json::field("id", &Question::id), json::field("question", &Question::question),
            json::field("header", &Question::header), json::field("options", &Question::options));
};

struct ServerRequest { // for an approval or an answer
    std::string itemId;
    std::string callId;
    std::string approvalId;
    std::string requestId;
    std::string reason;
    json::Value command; // a text, or a list of texts
    std::string cwd;
    std::optional<json::Raw> permissions;
    std::vector<json::Value> availableDecisions;    // texts, and objects that this adapter doesn't use
    std::map<std::string, json::Value> fileChanges; // by path, in older requests
    std::vector<Question> questions;
    static constexpr auto fields = json::fields(json::field("itemId", &ServerRequest::itemId),
        json::field("callId", &ServerRequest::callId), json::field("approvalId", &ServerRequest::approvalId),
        json::field("requestId", &ServerRequest::requestId), json::field("reason", &ServerRequest::reason),
        json::field("command", &ServerRequest::command), json::field("cwd", &ServerRequest::cwd),
        json::field("permissions", &ServerRequest::permissions),
        json::field("availableDecisions", &ServerRequest::availableDecisions),
        json::field("fileChanges", &ServerRequest::fileChanges), json::field("questions", &ServerRequest::questions));
};

} // namespace zelvik::airuntime::codex
