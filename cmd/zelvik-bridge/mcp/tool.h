// What a tool is to the MCP server. Every feature brings its tools as a group; the server and the local chat only know
// groups, and one file puts them in order.
#pragma once

#include "base/context.h"
#include "base/json.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zelvik::mcp {

// {name, description, inputSchema}. A free value, because the cloud's own definitions pass through as they are.
using toolDefinition = json::Value;

struct ToolArgument {
    std::string_view name;
    std::string_view type; // "string", "integer", "boolean"
    std::string_view description;
    bool required = false;
    std::optional<std::int64_t> otherwise = {}; // what a missing number stands for
    std::vector<std::string_view> choices = {}; // all that a text can be
};

toolDefinition defineTool(
    std::string_view name, std::string_view description, std::vector<ToolArgument> const& arguments);

// {content: [{type: "text", text}], structuredContent?, _meta?, isError?}
using mcpResult = json::Value;

mcpResult textResult(std::string text);
mcpResult errorResult(std::string text); // isError set
// The one object serves as structuredContent and as _meta.
mcpResult structuredResult(std::string text, json::Value object);

class ToolGroup {
public:
    virtual ~ToolGroup() = default;

    // What a listing shows at this moment. Settings are read now, not when the group was made.
    virtual std::vector<toolDefinition> definitions(Context const&) = 0;

    // Runs the tool of that name; nothing when the name is none of this group's. An error is the failed call's text.
    // Safe from several threads at once.
    virtual std::optional<Result<mcpResult>> call(
        Context const&, std::string const& name, json::Object const& arguments)
        = 0;
};

// A numeric argument, read leniently: whole numbers, reals cut toward zero, decimal text; the default for all else.
// What doesn't fit 64 bits is clamped.
std::int64_t intArg(json::Object const& arguments, std::string_view key, std::int64_t otherwise);

// A text argument; empty when it is missing or no text.
std::string textArg(json::Object const& arguments, std::string_view key);

} // namespace zelvik::mcp
