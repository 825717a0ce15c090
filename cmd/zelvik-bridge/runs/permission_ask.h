// What the permission broker has to know about the run whose coding tool asks.
#pragma once

#include "permission/broker.h"
#include "runs/run.h"

namespace zelvik::runs {

// The caller adds the tool's call or question.
permission::permissionAsk permissionAskOf(RunRecord const&);

// The cloud that is told when this run waits for its user; nothing for a run that the cloud did not start. The
// generation may be null.
permission::needsInputNotify buildNeedsInputNotify(
    codeAgentRun const&, std::shared_ptr<generation::activeGen> const& generation);

} // namespace zelvik::runs
