#include "codeagent/run_request.h"

#include "runs/execution_selection.h"

namespace zelvik::codeagent {

Result<> codeAgentRunRequest::applyExecution()
{
    if (!Execution)
        return {};
    TRY(bridgeprotocol::ValidateExecution(*Execution));
    if (!text::isBlank(Execution->Planner.AdapterID))
        return fail("run execution does not accept a planner target");
    runs::applyAgentTarget(*this, Execution->Agent);
    return {};
}

} // namespace zelvik::codeagent
