// Chat messages in the OpenAI shape. Those of the client stay raw JSON, so that they reach the model unchanged.
#pragma once

#include "llmserver/chat_client.h"

namespace zelvik::chat {

using Messages = std::vector<json::Raw>;

struct oaiToolCall {
    std::string id;
    std::string type = "function";
    llmserver::oaiFunctionCall function;

    static constexpr auto fields = json::fields(json::field("id", &oaiToolCall::id),
        json::field("type", &oaiToolCall::type), json::field("function", &oaiToolCall::function));
};

// A message that the bridge adds to the conversation.
struct oaiMessage {
    std::string role;
    std::string content;
    std::vector<oaiToolCall> tool_calls = {};
    std::string tool_call_id = {};

    json::Raw raw() const;

    static constexpr auto fields = json::fields(json::field("role", &oaiMessage::role),
        json::field("content", &oaiMessage::content), json::optional("tool_calls", &oaiMessage::tool_calls),
        json::optional("tool_call_id", &oaiMessage::tool_call_id));
};

// The elements of a request's "messages"; none if it is missing.
Result<Messages> extractMessages(json::Raw const& list);

// The trimmed text of the last user message. Empty if there is none or if its content is a list of parts.
std::string lastUserPlainText(Messages const&);

struct SplitMessages {
    std::string systemText; // joined by blank lines; content that is blank or not a string is dropped
    Messages others;
};
SplitMessages splitSystemMessages(Messages const&);

} // namespace zelvik::chat
