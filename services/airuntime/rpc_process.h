// JSON-RPC over the standard streams of a child process.
#pragma once

#include "platform/child_process.h"
#include "services/airuntime/rpc_transport.h"

namespace zelvik::airuntime {

// onLogLine, which is optional, gets each line of the process's standard error.
Result<std::unique_ptr<RPCTransport>> startManagedRPCProcess(
    Command const&, std::function<void(std::string_view)> onLogLine);

} // namespace zelvik::airuntime
