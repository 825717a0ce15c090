// Talks to the Claude helper, a program that runs Claude Code for all sessions of one provider instance.
#pragma once

#include "platform/child_process.h"
#include "services/airuntime/adapters/claude/transport.h"

namespace zelvik::airuntime::claude {

inline constexpr ErrorKind errHelperEnded { "managed Claude helper ended" };
inline constexpr ErrorKind errHelperClosed { "managed Claude helper is closed" };

// Starts the helper. onLogLine, which is optional, gets each line of its standard error.
Result<std::unique_ptr<Transport>> startManagedClaudeTransport(
    Command const&, std::function<void(std::string_view)> onLogLine);

} // namespace zelvik::airuntime::claude
