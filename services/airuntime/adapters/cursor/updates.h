// Turns the agent's notifications into runtime events.
#pragma once

#include "services/airuntime/adapters/cursor/session.h"
#include "services/airuntime/rpc_transport.h"

namespace zelvik::airuntime::cursor {

// Ignores notifications that it doesn't know or can't read, and those that don't belong to a running prompt.
void handleNotification(Sessions const&, RPCMessage const&);

// The runtime's name for a kind of tool; empty for a kind without one.
std::string_view canonicalToolName(std::string_view kind);

} // namespace zelvik::airuntime::cursor
