#include "builds/build_execution.h"

#include "launch/open_router.h"
#include "runs/execution_selection.h"

namespace zelvik::builds {

using bridgeprotocol::BuildExecution;
using bridgeprotocol::ExecutionTarget;
using bridgeprotocol::SealedCredentialEnvelope;

namespace {

bool hasPlanner(BuildExecution const& execution)
{
    return !text::isBlank(execution.Planner.AdapterID);
}

// A planner without a credential of its own shares the agent's: a valid execution has them on the same backend then.
SealedCredentialEnvelope const* credentialOf(ExecutionTarget const& target, ExecutionTarget const& agent)
{
    auto const& credential = target.Credential ? target.Credential : agent.Credential;
    return credential ? &*credential : nullptr;
}

void applyPlannerTarget(runs::codeAgentBuildRequest& request, BuildExecution const& execution)
{
    auto const& planner = execution.Planner;
    request.Planner = bridgeprotocol::AdapterCLI(planner.AdapterID);
    request.PlannerModel = text::trim(planner.ModelID);
    request.PlannerReasoningEffort = text::trim(planner.ReasoningEffort);
    if (!runs::hasBackendKey(planner))
        return;
    if (request.OpenRouterBaseURL.empty())
        request.OpenRouterBaseURL = runs::executionEndpoint(planner);
    if (request.OpenRouterModel.empty())
        request.OpenRouterModel = text::trim(planner.ModelID);
    if (auto const* credential = credentialOf(planner, execution.Agent))
        request.OpenRouterSealedKey = text::trim(credential->SealedPayload);
}

std::optional<runs::SealedBackend> requirementOf(ExecutionTarget const& target, ExecutionTarget const& agent)
{
    if (!text::isOneOf(text::trim(target.BackendID), { "openrouter", "opencode-go" }))
        return std::nullopt;
    auto const* credential = credentialOf(target, agent);
    return runs::SealedBackend { runs::executionEndpoint(target), std::string(text::trim(target.ModelID)),
        std::string(credential ? text::trim(credential->SealedPayload) : "") };
}

} // namespace

Result<> applyExecution(runs::codeAgentBuildRequest& request)
{
    if (!request.Execution)
        return {};
    TRY(bridgeprotocol::ValidateExecution(*request.Execution));
    runs::applyAgentTarget(request, request.Execution->Agent);
    if (hasPlanner(*request.Execution))
        applyPlannerTarget(request, *request.Execution);
    return {};
}

BackendRequirements backendRequirementsForBuild(runs::codeAgentBuildRequest const& request)
{
    if (auto const& execution = request.Execution) {
        auto const& agent = execution->Agent;
        return { requirementOf(agent, agent),
            hasPlanner(*execution) ? requirementOf(execution->Planner, agent) : std::nullopt };
    }
    runs::SealedBackend const backend { std::string(text::trim(request.OpenRouterBaseURL)),
        std::string(text::trim(request.OpenRouterModel)), std::string(text::trim(request.OpenRouterSealedKey)) };
    auto const provider = launch::normalizeEngineProvider(request.EngineProvider);
    BackendRequirements needed;
    if (request.Cli == "opencode" && !text::isOneOf(provider, { "local", "subscription" }))
        needed.agent = backend;
    if (text::trim(request.Planner) == "opencode")
        needed.planner = backend;
    return needed;
}

void setCallbacks(runs::RunParameters& parameters, runs::codeAgentBuildRequest const& request)
{
    parameters.lifecycleProfile = { std::string(text::trim(request.LifecycleProfileURL)),
        std::string(text::trim(request.LifecycleProfileToken)), request.LifecycleProfileTenantCode };
    parameters.needsInput = { request.NeedsInputCallbackURL, request.NeedsInputToken };
    parameters.terminalResult = { request.TerminalResultCallbackURL, request.TerminalResultToken };
}

} // namespace zelvik::builds
