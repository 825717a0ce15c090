// Sends the finished record of a run that the cloud has started back to the cloud.
#pragma once

#include "base/clock.h"
#include "base/log.h"
#include "runs/run.h"

namespace zelvik::codeagent {

// Tries four times, for up to 33 seconds. Does nothing for a run without a callback address.
void postTerminalResult(Context const&, runs::codeAgentRun const&, Log&, Clock&);

} // namespace zelvik::codeagent
