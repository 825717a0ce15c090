// The source of the MCP server's always-on instructions and prompts.
#pragma once

#include "base/context.h"

#include <optional>
#include <string>
#include <vector>

namespace zelvik::mcp {

struct Prompt {
    std::string name;
    std::string description;
    std::string text; // set only by PromptSource::prompt()
};

class PromptSource {
public:
    virtual ~PromptSource() = default;

    // For the response to "initialize"; empty if there are none. May block briefly for the first load.
    virtual std::string alwaysOnInstructions(Context const&) = 0;
    virtual std::vector<Prompt> prompts() = 0;
    virtual std::optional<Prompt> prompt(Context const&, std::string_view name) = 0; // the name as the client sent it
};

} // namespace zelvik::mcp
