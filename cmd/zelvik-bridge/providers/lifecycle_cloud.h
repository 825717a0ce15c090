// Runs one lifecycle completion on a cloud executor, with the task's token instead of the user's.
#pragma once

#include "services/airuntime/adapters/direct/direct_adapter.h"

namespace zelvik::providers {

// The delegation's tenant code, else AGENT_TENANT; may be empty.
std::string lifecycleDelegationTenant(airuntimeprotocol::lifecycleProfileDelegation const&);

// Starts the run, polls it to a terminal status and checks that the expected executor produced the result. When it
// gives up earlier, also because the context has ended, it cancels the run, which may take 5 more seconds.
Result<airuntime::direct::StreamResult> lifecycleCloudComplete(Context const&,
    airuntimeprotocol::lifecycleCloudExecution const&, airuntimeprotocol::ExecutionRequest const&, Clock&);

} // namespace zelvik::providers
