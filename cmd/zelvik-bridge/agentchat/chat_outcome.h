// How a turn on a coding tool has ended, for the user.
#pragma once

#include "base/context.h"

#include <string>
#include <string_view>

namespace zelvik::agentchat {

inline constexpr std::string_view noResponseMessage = "The assistant did not return a response. Please try again.";

// What to tell the user; empty if there is nothing to tell, as after a stop. `outcome` is how the tool has exited.
std::string_view chatRunOutcome(Context const&, bool stalled, std::string_view content, Result<> const& outcome);

// For diagnostics: "cancelled", "deadline_exceeded" or "completed".
std::string_view cliChatContextState(Context const&);

// The output's end and the error, each on lines of its own.
std::string chatErrorDetail(std::string_view outputTail, Result<> const& outcome);

struct ChatError {
    std::string_view message;
    std::string_view code;
    std::string_view hint; // what the user can do
    std::string detail;
};

std::string chatErrorFrameDetailed(ChatError const&);

} // namespace zelvik::agentchat
