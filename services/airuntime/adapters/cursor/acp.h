// The records of the Agent Client Protocol that this adapter exchanges. What the agent sends has further members.
#pragma once

#include "base/json.h"

namespace zelvik::airuntime::cursor {

// ---- Replies

struct PromptCapabilities {
    bool image = false;
    static constexpr auto fields = json::fields(json::field("image", &PromptCapabilities::image));
};

struct AgentCapabilities {
    bool loadSession = false;
    PromptCapabilities promptCapabilities;
    static constexpr auto fields = json::fields(json::field("loadSession", &AgentCapabilities::loadSession),
        json::field("promptCapabilities", &AgentCapabilities::promptCapabilities));
};

struct AgentInfo {
    std::string version;
    static constexpr auto fields = json::fields(json::field("version", &AgentInfo::version));
};

struct AuthMethod {
    std::string id;
    static constexpr auto fields = json::fields(json::field("id", &AuthMethod::id));
};

struct InitializeResponse {
    std::int64_t protocolVersion = 0;
    AgentCapabilities agentCapabilities;
    AgentInfo agentInfo;
    std::vector<AuthMethod> authMethods;
    static constexpr auto fields = json::fields(json::field("protocolVersion", &InitializeResponse::protocolVersion),
        json::field("agentCapabilities", &InitializeResponse::agentCapabilities),
        json::field("agentInfo", &InitializeResponse::agentInfo),
        json::field("authMethods", &InitializeResponse::authMethods));
};

struct AvailableModel {
    std::string value;
    std::string name;
    static constexpr auto fields
        = json::fields(json::field("value", &AvailableModel::value), json::field("name", &AvailableModel::name));
};

struct ModelsResponse {
    std::vector<AvailableModel> models;
    static constexpr auto fields = json::fields(json::field("models", &ModelsResponse::models));
};

struct ConfigOption {
    std::string id;
    std::string category;
    static constexpr auto fields
        = json::fields(json::field("id", &ConfigOption::id), json::field("category", &ConfigOption::category));
};

struct SessionResponse { // to session/new and session/load
    std::string sessionId;
    std::vector<ConfigOption> configOptions;
    static constexpr auto fields = json::fields(json::field("sessionId", &SessionResponse::sessionId),
        json::field("configOptions", &SessionResponse::configOptions));
};

struct PromptResponse {
    std::string stopReason;
    static constexpr auto fields = json::fields(json::field("stopReason", &PromptResponse::stopReason));
};

// ---- Notifications

struct TextContent {
    std::string type;
    std::string text;
    static constexpr auto fields
        = json::fields(json::field("type", &TextContent::type), json::field("text", &TextContent::text));
};

// An entry of a plan or of a to-do list.
struct PlanEntry {
    std::string content;
    std::string title;
    std::string status;
    static constexpr auto fields = json::fields(json::field("content", &PlanEntry::content),
        json::field("title", &PlanEntry::title), json::field("status", &PlanEntry::status));
};

struct Update {
    std::string sessionUpdate; // the kind
    json::Raw content;         // a TextContent in message chunks, a list in tool calls
    std::string toolCallId;
    std::string title;
    std::string kind;
    std::string status;
    std::vector<PlanEntry> entries;
    static constexpr auto fields = json::fields(json::field("sessionUpdate", &Update::sessionUpdate),
        json::field("content", &Update::content), json::field("toolCallId", &Update::toolCallId),
        json::field("title", &Update::title), json::field("kind", &Update::kind),
        json::field("status", &Update::status), json::field("entries", &Update::entries));
};

struct UpdateParams { // of session/update
    std::string sessionId;
    Update update;
    static constexpr auto fields = json::fields(
        json::field("sessionId", &UpdateParams::sessionId), json::field("update", &UpdateParams::update));
};

struct TodosParams { // of cursor/update_todos
    std::string toolCallId;
    std::vector<PlanEntry> todos;
    static constexpr auto fields
        = json::fields(json::field("toolCallId", &TodosParams::toolCallId), json::field("todos", &TodosParams::todos));
};

// ---- Requests of the agent

struct PermissionOption {
    std::string optionId;
    std::string name;
    std::string kind; // "allow_once", "allow_always", "reject_once" or "reject_always"
    static constexpr auto fields = json::fields(json::field("optionId", &PermissionOption::optionId),
        json::field("name", &PermissionOption::name), json::field("kind", &PermissionOption::kind));
};

struct ToolCallLocation {
    std::string path;
    static constexpr auto fields = json::fields(json::field("path", &ToolCallLocation::path));
};

struct ToolCallContent { // "diff" names the file that would change
    std::string path;
    static constexpr auto fields = json::fields(json::field("path", &ToolCallContent::path));
};

struct ToolCall {
    std::string toolCallId;
    std::string title;
    std::string kind;
    std::vector<ToolCallLocation> locations;
    std::vector<ToolCallContent> content;
    json::Value rawInput; // differs from tool to tool
    static constexpr auto fields
        = json::fields(json::field("toolCallId", &ToolCall::toolCallId), json::field("title", &ToolCall::title),
            json::field("kind", &ToolCall::kind), json::field("locations", &ToolCall::locations),
            json::field("content", &ToolCall::content), json::field("rawInput", &ToolCall::rawInput));
};

struct PermissionParams { // of session/request_permission
    std::string sessionId;
    ToolCall toolCall;
    std::vector<PermissionOption> options;
    static constexpr auto fields = json::fields(json::field("sessionId", &PermissionParams::sessionId),
        json::field("toolCall", &PermissionParams::toolCall), json::field("options", &PermissionParams::options));
};

struct QuestionChoice {
    std::string id;
    std::string label;
    static constexpr auto fields
        = json::fields(json::field("id", &QuestionChoice::id), json::field("label", &QuestionChoice::label));
};

struct Question {
    std::string id;
    std::string prompt;
    std::vector<QuestionChoice> options;
    static constexpr auto fields = json::fields(json::field("id", &Question::id),
        json::field("prompt", &Question::prompt), json::field("options", &Question::options));
};

struct QuestionParams { // of cursor/ask_question
    std::string toolCallId;
    std::vector<Question> questions;
    static constexpr auto fields = json::fields(
        json::field("toolCallId", &QuestionParams::toolCallId), json::field("questions", &QuestionParams::questions));
};

struct PlanParams { // of cursor/create_plan
    std::string toolCallId;
    std::string plan;
    static constexpr auto fields
        = json::fields(json::field("toolCallId", &PlanParams::toolCallId), json::field("plan", &PlanParams::plan));
};

} // namespace zelvik::airuntime::cursor
