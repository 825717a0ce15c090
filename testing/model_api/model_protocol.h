// The protocols in which coding tools talk to their models. An answer is an event stream.
#pragma once

#include "testing/model_api/model_answer.h"

#include <algorithm>

namespace zelvik::testing {

// The parts of a request that are the same in every protocol.
struct ModelApiRequest {
    json::Value body;
    std::string input;              // the last message of the user; the tools add messages of their own
    std::vector<std::string> tools; // the names that are offered, as in "Bash" or "mcp__zelvik__zelvik_search"
    std::string toolResult;         // what the last answer's tool call returned; empty if it had none
    std::string authorization;      // the request's header
};

class ModelProtocol {
public:
    // The protocol that uses this path, or null.
    static ModelProtocol const* forPath(std::string_view);

    virtual ~ModelProtocol() = default;

    virtual ModelApiRequest read(json::Value body) const = 0;
    // Whether the tool asks for a conversation's title, and not for a step of a turn.
    virtual bool wantsTitle(ModelApiRequest const&) const { return false; }

    // The tool's own name and arguments for the call. `offered` is the name of an McpCall in the request.
    struct NamedCall {
        std::string name;
        json::Object arguments;
        std::string group; // only in the Responses protocol
    };
    virtual NamedCall named(ToolCall const&, std::string const& offered) const = 0;

    // The frames of an answer: begin, any number of deltas, end. `text` is the whole text and may be empty.
    virtual std::string begin(std::string_view text) const = 0;
    virtual std::string delta(std::string_view piece) const = 0;
    virtual std::string end(std::string_view text, std::optional<NamedCall> const&) const = 0;
};

ModelProtocol const& messagesProtocol();
ModelProtocol const& responsesProtocol();
ModelProtocol const& completionsProtocol();

// An empty list if the member is missing or is no list.
inline json::Array const& listAt(json::Value const& value, std::string_view key)
{
    static json::Array const none;
    auto const* const member = value.find(key);
    return member && member->array() ? *member->array() : none;
}

// The text of a message's or a tool result's content, which is a text or a list of blocks.
inline std::string textOf(json::Value const* content)
{
    if (!content)
        return {};
    if (content->text())
        return *content->text();
    std::string text;
    for (auto const& block : content->array() ? *content->array() : json::Array())
        text += block.textAt("text");
    return text;
}

// A different id for each tool call, as the tools require.
std::string newCallId();

} // namespace zelvik::testing
