// Sends a turn's prompt and reports how the turn ended.
#pragma once

#include "base/tasks.h"
#include "services/airuntime/adapters/cursor/session.h"
#include "services/airuntime/rpc_connection.h"

namespace zelvik::airuntime::cursor {

// How long the agent has to confirm that a cancelled turn has ended.
inline constexpr std::chrono::seconds cancelTimeout { 3 };

// Returns when the turn has ended; its session is then removed and closed.
void runPrompt(Sessions&, Session&, RPCConnection&, Tasks&, json::Array const& content);

} // namespace zelvik::airuntime::cursor
