#include "builds/build_start.h"

#include "base/text.h"
#include "builds/build_execution.h"
#include "builds/build_task.h"
#include "git/prepared_workspaces.h"
#include "git/remote_url.h"
#include "git/workspace.h"
#include "lib/codebranch/codebranch.h"
#include "lifecycle/planner.h"
#include "opencode/engine_backend.h"
#include "permission/posture.h"
#include "runs/sandbox_limit.h"

#include <algorithm>

namespace zelvik::builds {

using codeagent::orRefuse;
using codeagent::refuse;

Result<> BuildStarter::prepareRepository(Context const& context, runs::codeAgentBuildRequest& request) const
{
    if (!git::isCloneableGitURL(request.RepoURL))
        return refuse("enter a valid git URL (https://, ssh://, or git@host:owner/repo)");
    if (auto const prepared = git::findPreparedWorkspace(context, request.RepoURL); !prepared.empty()) {
        auto const base
            = git::resolvePreparedWorkspaceBase(context, prepared, request.BaseBranch, request.ExpectedBaseSHA);
        if (!base)
            return refuse("could not use the prepared workspace's synced base branch: " + base.error().text(), 422);
        request.BaseBranch = *base;
        request.Workspace = prepared;
        return {};
    }
    if (!git::codeAgentWorkspacesRoot().empty())
        return refuse("workspace missing: this repository has not been prepared on the agent. Check the project's "
                      "GitHub connector and repo sync, then retry.",
            422);
    auto const clone = runs_.task.runs.repositories.cloneOrUpdateRepo(context, request.RepoURL, request.BaseBranch);
    if (!clone)
        return refuse(git::sanitizeCodeAgentGitDiagnostic(clone.error().text()), 502);
    request.Workspace = *clone;
    return {};
}

Result<> BuildStarter::choosePlanner(runs::codeAgentBuildRequest& request) const
{
    request.PlannerRequested = lifecycle::normalizePlanner(request.Planner);
    request.Planner = lifecycle::effectivePlanner(runs_.config, localModels_, request.Planner);
    if (request.Planner != "opencode")
        return {};
    if (launch::normalizeEngineProvider(request.EngineProvider) == "local")
        request.Planner = "local";
    else if (text::isBlank(request.OpenRouterSealedKey))
        return refuse("the opencode planner needs an OpenRouter model and key - add an OpenRouter key in AI settings");
    return {};
}

Result<> BuildStarter::checkRequest(Context const& context, runs::codeAgentBuildRequest& request) const
{
    TRY(orRefuse(applyExecution(request)));
    request.Cli = agentcli::normalizeCLI(request.Cli);
    for (auto* field : { &request.Workspace, &request.RepoURL, &request.Spec, &request.BaseBranch })
        *field = text::trim(*field);
    if (request.Spec.empty())
        return refuse("spec is required");
    if (request.Criteria.empty())
        return refuse("at least one acceptance criterion is required");
    TRY(codeagent::checkCLI(request.Cli));
    TRY(codeagent::checkEngineModel(request.Cli, request.EngineProvider, request.OpenRouterModel));
    TRY(codeagent::checkBranchName(request.BaseBranch)); // git would take it for an option

    if (!request.RepoURL.empty())
        TRY(prepareRepository(context, request));
    if (request.Workspace.empty())
        return refuse("workspace is required (supply Workspace or RepoURL)");
    TRY(orRefuse(git::validateWorkspace(request.Workspace)));

    auto const transport = text::toLower(text::trim(request.Transport));
    if (!text::isOneOf(transport, { "", runs::sandboxTransport }))
        return refuse("unsupported transport: " + request.Transport);
    request.Transport = transport;
    if (transport.empty())
        TRY(codeagent::checkTool(context, runs_.launcher, request.Cli));
    else
        TRY(runs::checkSandboxLimit(runs_.config.snapshot(), runs_.task.runs.codeAgents()));
    TRY(choosePlanner(request));

    request.Caps.MaxIterations = std::clamp<std::int64_t>(request.Caps.MaxIterations, 1, 10);
    request.Caps.MaxWallClockSecs = std::clamp<std::int64_t>(request.Caps.MaxWallClockSecs, 30, 1800);
    request.Resume = false;
    return {};
}

Result<BuildStarter::Credentials> BuildStarter::openCredentials(
    runs::RunRecord& record, runs::RunParameters& parameters) const
{
    auto agent
        = TRY(opencode::applyEngineBackend(record, parameters, parameters.engineProvider, runs_.sealKey, runs_.log));
    launch::openRouterOverride planner;
    if (record.PlannerBackendCredentialNeeded)
        planner = TRY(opencode::unsealOpenRouter(parameters.plannerBackend, runs_.sealKey, runs_.log));
    auto subscription = TRY(launch::prepareSubscriptionEnvironment(
        record.Cli, parameters.subscriptionType, parameters.subscriptionSealed, runs_.sealKey));
    return Credentials { std::move(subscription), std::move(agent), std::move(planner) };
}

Result<json::Object> BuildStarter::start(Context const& context, runs::codeAgentBuildRequest request) const
{
    TRY(checkRequest(context, request));
    auto& registry = runs_.task.runs.codeAgents();
    auto const number = TRY(runs_.task.runs.store.nextRunNumber());

    auto const needed = backendRequirementsForBuild(request);
    auto const trimmed = [](std::string_view text) { return std::string(text::trim(text)); };
    auto const task = text::firstNonBlank({ request.Task, text::firstLine(request.Spec) });
    runs::RunRecord record {
        .ID = fmt::format("run-{}", number),
        .Workspace = request.Workspace,
        .Task = task,
        .Cli = request.Cli,
        .BaseBranch = request.BaseBranch,
        .Branch = TRY(codebranch::deriveBranchName(request.Spec, number)),
        .State = runs::RunState::running,
        .StartedAt = { runs_.task.clock.now() },
        .Transport = request.Transport,
        .ConversationID = request.ConversationID,
        .RuntimeSessionID = trimmed(request.RuntimeSessionID),
        .RuntimeSegmentID = trimmed(request.RuntimeSegmentID),
        .Spec = request.Spec,
        .Criteria = request.Criteria,
        .BuildCmd = trimmed(request.BuildCmd),
        .TestCmd = trimmed(request.TestCmd),
        .Posture = permission::normalizePosture(request.Posture),
        .CLIModel = trimmed(request.Model),
        .SubscriptionNeeded = !text::isBlank(request.SubscriptionSealedCredential),
        .BackendCredentialNeeded = needed.agent.has_value(),
        .PlannerBackendCredentialNeeded = needed.planner.has_value(),
    };
    runs::RunParameters parameters {
        .engineProvider = request.Cli == "opencode" ? launch::normalizeEngineProvider(request.EngineProvider) : "",
        .reasoningEffort = opencode::normalizeReasoningEffort(request.ReasoningEffort),
        .serviceTier = agentcli::normalizeServiceTier(request.Cli, request.ServiceTier),
        .subscriptionType = trimmed(request.SubscriptionCredentialType),
        .subscriptionSealed = trimmed(request.SubscriptionSealedCredential),
        .backend = needed.agent.value_or(runs::SealedBackend { .Model = trimmed(request.OpenRouterModel) }),
        .plannerBackend = needed.planner.value_or(runs::SealedBackend()),
    };
    setCallbacks(parameters, request);
    auto credentials = openCredentials(record, parameters);
    if (!credentials)
        return refuse(credentials.error().text());

    auto const stop = std::make_shared<Cancellation>(Context::background());
    auto const run = std::make_shared<runs::codeAgentRun>(record, parameters, [stop] { stop->cancel(); });
    run->credentials.installCredentialState(
        std::move(credentials->subscription), std::move(credentials->agent), std::move(credentials->planner));
    registry.put(run);
    runs_.log("[code-agent] build dispatch {}: cli={} transport={} model={} sealedKey={} planner={} engineProvider={} "
              "repo={}",
        record.ID, record.Cli, text::quote(record.Transport), text::quote(request.OpenRouterModel),
        !text::isBlank(request.OpenRouterSealedKey), request.Planner, parameters.engineProvider,
        git::withoutCredentials(request.RepoURL));
    if (auto const started = startTask(run, std::move(request), stop); !started) {
        registry.remove(record.ID);
        return fail(started.error());
    }
    return json::Object { { "id", record.ID }, { "branch", record.Branch }, { "cli", record.Cli },
        { "state", record.State }, { "conversationId", record.ConversationID } };
}

Result<> BuildStarter::startTask(std::shared_ptr<runs::codeAgentRun> const& run, runs::codeAgentBuildRequest request,
    std::shared_ptr<Cancellation> const& stop) const
{
    // A resumed build may have any limit, also one that the clock can't represent.
    auto const seconds = std::clamp<std::int64_t>(request.Caps.MaxWallClockSecs, 0, 365 * 24 * 3600);
    auto const context = stop->context().withTimeout(std::chrono::seconds(seconds));
    auto const record = run->record();
    auto const generation = runs_.generations.registerGeneration(record.ID, record.Cli, [stop] { stop->cancel(); });
    if (request.Resume) {
        codeagent::RuntimeBinding const binding { record.RuntimeSessionID, record.RuntimeSegmentID };
        runs_.mirror.bindCodeAgentRuntime(*generation, binding);
        runs_.mirror.appendCodeAgentRuntimeEvent(
            binding, airuntimeprotocol::EventKind::planUpdated, { .Summary = record.Spec });
    } else {
        runs_.mirror.bindNewAutonomousBuildRuntime(*generation, record);
    }
    return codeagent::startRunTask(runs_.tasks, record.ID, stop, generation,
        [=, this] { runAutonomousBuild(context, services_, run, request, generation); });
}

} // namespace zelvik::builds
