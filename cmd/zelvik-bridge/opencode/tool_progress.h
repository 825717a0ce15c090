// Shows what OpenCode's tools do, as one line at the start and one at the end of each call.
#pragma once

#include "base/json.h"

#include <set>

namespace zelvik::opencode {

class ToolProgress {
public:
    // The line for an updated part of a message; empty if there is nothing new to show. OpenCode reports a call again
    // with every piece of its output.
    std::string progressFromPart(json::Value const& part);

private:
    std::set<std::string> seen_; // "<part>:<status>"
};

// "run: npm test", "edit: main.cpp".
std::string toolProgressLabel(std::string_view tool, std::string_view title, json::Value const& input);

} // namespace zelvik::opencode
