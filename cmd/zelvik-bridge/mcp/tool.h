// The interface between tools and the MCP server. Each feature provides a ToolGroup; catalogue.h orders the groups.
#pragma once

#include "base/context.h"
#include "base/json.h"
#include "base/log.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zelvik::mcp {

// {name, description, inputSchema, …}. Untyped, because the cloud defines tools too.
using toolDefinition = json::Value;

struct ToolArgument {
    std::string_view name;
    std::string_view type; // "string", "integer", "boolean"
    std::string_view description;
    bool required = false;
    std::optional<std::int64_t> defaultValue = {}; // for integers
    std::vector<std::string_view> choices = {};    // the allowed values of a string
};

toolDefinition defineTool(
    std::string_view name, std::string_view description, std::vector<ToolArgument> const& arguments);

// For definitions that come from elsewhere: one that breaks the protocol makes a client refuse the whole list. Optional
// members that do are removed; definitions without a name or a valid input schema are left out and logged.
std::vector<toolDefinition> completeDefinitions(std::vector<toolDefinition>, Log&);

// {content: [{type: "text", text}], structuredContent?, _meta?, isError?}
using mcpResult = json::Value;

mcpResult textResult(std::string text);
mcpResult errorResult(std::string text); // isError set
// `object` becomes both structuredContent and _meta. Claude Code and Codex show their model nothing but the former if
// there is one, so what only the text says must be added to it.
mcpResult structuredResult(std::string text, json::Value object);

// What the model should know beside a result. It becomes a text of its own, unless it is empty. For a failed call, it
// is the detail of the error.
struct Hint {
    std::string text;
};
mcpResult withHint(mcpResult, Hint const&);

// For a model. The pictures inside a document are `data:` addresses, which can be longer than all of its text.
mcpResult withoutPictures(mcpResult);

class ToolGroup {
public:
    virtual ~ToolGroup() = default;

    // The tools to list. Reads the current settings on every call.
    virtual std::vector<toolDefinition> definitions(Context const&) = 0;

    // Runs the named tool; returns nothing if it is not in this group. An error becomes the text of the failed call.
    // Thread-safe.
    virtual std::optional<Result<mcpResult>> call(
        Context const&, std::string const& name, json::Object const& arguments)
        = 0;
};

// Reads an integer argument leniently: accepts integers, reals (truncated toward zero) and decimal strings, and returns
// the default for anything else. Values outside 64 bits are clamped.
std::int64_t intArg(json::Object const& arguments, std::string_view key, std::int64_t defaultValue);

// A string argument; empty if it is missing or not a string.
std::string textArg(json::Object const& arguments, std::string_view key);

} // namespace zelvik::mcp
