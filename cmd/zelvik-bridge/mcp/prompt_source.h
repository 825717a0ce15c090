// What the MCP server offers beside tools: standing instructions and prompts.
#pragma once

#include "base/context.h"

#include <optional>
#include <string>
#include <vector>

namespace zelvik::mcp {

struct Prompt {
    std::string name;
    std::string description;
    std::string text; // only in an answer to get()
};

class PromptSource {
public:
    virtual ~PromptSource() = default;

    // For the reply to "initialize"; empty when there are none. May wait a moment for a first load.
    virtual std::string alwaysOnInstructions(Context const&) = 0;
    virtual std::vector<Prompt> prompts() = 0;
    virtual std::optional<Prompt> prompt(Context const&, std::string_view name) = 0; // the name as the client sent it
};

} // namespace zelvik::mcp
