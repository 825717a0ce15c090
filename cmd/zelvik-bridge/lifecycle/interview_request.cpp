#include "lifecycle/interview_request.h"

#include "runs/execution_selection.h"

namespace zelvik::lifecycle {

Result<> codeAgentInterviewRequest::applyExecution()
{
    if (!Execution)
        return {};
    TRY(bridgeprotocol::ValidateExecution(*Execution));
    auto const& target = text::isBlank(Execution->Planner.AdapterID) ? Execution->Agent : Execution->Planner;
    Planner = bridgeprotocol::AdapterCLI(target.AdapterID);
    PlannerModel = OpenRouterModel = text::trim(target.ModelID);
    PlannerReasoningEffort = text::trim(target.ReasoningEffort);
    EngineProvider = runs::legacyEngineProvider(target);
    OpenRouterBaseURL = runs::executionEndpoint(target);
    if (!target.Credential)
        return {};
    if (runs::hasBackendKey(target)) {
        OpenRouterSealedKey = text::trim(target.Credential->SealedPayload);
    } else {
        SubscriptionSealedCredential = text::trim(target.Credential->SealedPayload);
        SubscriptionCredentialType = bridgeprotocol::CredentialLegacyType(text::trim(target.Credential->Format));
    }
    return {};
}

} // namespace zelvik::lifecycle
