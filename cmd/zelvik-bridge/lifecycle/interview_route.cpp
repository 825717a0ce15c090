#include "lifecycle/interview_route.h"

#include "base/text.h"
#include "git/workspace.h"
#include "launch/subscription_credential.h"
#include "lib/airuntimeprotocol/failure_code.h"
#include "lifecycle/plan_preview.h"
#include "lifecycle/planner.h"
#include "opencode/engine_backend.h"

namespace zelvik::lifecycle {

using airuntimeprotocol::QuestionEvent;
namespace EventKind = airuntimeprotocol::EventKind;

namespace {

constexpr std::size_t maxOptionalAnswers = 5; // after more, the planner must finish

// The folder in which the planner works: the project, or an empty folder that exists only for this request.
class Workspace {
public:
    Result<Path> open(std::string_view requested)
    {
        if (auto const project = text::trim(requested); !project.empty())
            return Path(project);
        scratch_.emplace(
            TRY(within("could not create scratch workspace", TemporaryPath::createFolder(scratchFolderPrefix))));
        return scratch_->path();
    }

private:
    std::optional<TemporaryPath> scratch_;
};

json::Raw encodedEvidence(InterviewTurnResult const& turn)
{
    return { json::encode(turn.evidence) };
}

json::Object encodedReply(InterviewTurnResult const& turn, detectedCommands const& detected)
{
    auto const& reply = *turn.reply;
    json::Value options;
    for (auto const& option : reply.options) {
        if (!reply.done && !text::isBlank(option))
            options.push(text::trim(option));
    }
    auto const suggested = [&](std::string const& command, std::string const& found) {
        return reply.done && text::isBlank(command) ? found : command;
    };
    return { { "Question", reply.question }, { "Options", std::move(options) }, { "Done", reply.done },
        { "DraftSpec", reply.spec }, { "SuggestedTestCmd", suggested(reply.testCmd, detected.TestCmd) },
        { "SuggestedBuildCmd", suggested(reply.buildCmd, detected.BuildCmd) },
        { "LifecycleEvidence", encodedEvidence(turn) } };
}

} // namespace

InterviewRoute::InterviewRoute(ConfigStore const& config, llmserver::LocalModels const& models,
    completions::Completions& completions, runtime::Runtime& runtime, Keypair const* sealKey, Log& log,
    Log& diagnostics)
    : config_(config)
    , models_(models)
    , completions_(completions)
    , mirror_(runtime.ledger, diagnostics, runtime.clock)
    , sealKey_(sealKey)
    , log_(log)
{
}

void InterviewRoute::registerRoutes(api::RouteTable& routes)
{
    routes.add({ "/code-agent/interview", api::Guard::localClient(), api::Profile::All,
        std::bind_front(&InterviewRoute::handleCodeAgentInterview, this) });
}

void InterviewRoute::handleCodeAgentInterview(http::Request& httpRequest, http::Reply& httpReply)
{
    if (!http::requireMethod(httpRequest, httpReply, "POST"))
        return;
    auto request = http::readJSON<codeAgentInterviewRequest>(httpRequest);
    if (!request)
        return http::writeError(httpReply, 400, "bad JSON: " + request.error().text());
    if (auto const applied = request->applyExecution(); !applied)
        return http::writeError(httpReply, 400, applied.error().text());

    Workspace workspace;
    auto const folder = workspace.open(request->Workspace);
    if (!folder)
        return http::writeError(httpReply, 500, folder.error().text());
    if (auto const valid = git::validateWorkspace(*folder); !valid)
        return http::writeError(httpReply, 400, valid.error().text());
    auto const draft = text::isBlank(request->DraftID) ? fmt::format("draft-{}", ++interviewDraftCounter_)
                                                       : std::string(text::trim(request->DraftID));
    auto const planner = choosePlanner(*request);
    if (!planner)
        return http::writeError(httpReply, 400, planner.error().text());

    interview(httpRequest.context, *request, draft,
        { .planner = *planner,
            .plannerModel = request->PlannerModel,
            .folder = *folder,
            .conversationID = request->ConversationID,
            .delegation
            = { request->LifecycleProfileURL, request->LifecycleProfileToken, request->LifecycleProfileTenantCode } },
        httpReply);
}

void InterviewRoute::interview(Context const& context, codeAgentInterviewRequest const& request,
    std::string const& draft, PlanningContext const& planning, http::Reply& httpReply) const
{
    if (request.Plan) {
        auto const preview
            = authorPlanPreview(context, completions_, planning, request.Plan->Spec, request.Plan->Criteria);
        return http::writeJSON(httpReply, 200,
            json::Object { { "DesignPreviewHTML", preview.html }, { "DesignPreviewReason", preview.reason } });
    }

    auto const& answers = request.Answers;
    auto const detected = detectBuildTestCommands(planning.folder);
    auto const turn = ask(context, planning, answers, detected);
    if (!turn.reply) {
        auto const& error = turn.reply.error().text();
        json::Object body { { "error", error }, { "LifecycleEvidence", encodedEvidence(turn) } };
        if (!turn.evidence.RequestID.empty()) // otherwise no model was asked
            body["Code"] = airuntimeprotocol::failureCodeOf(error);
        return http::writeJSON(httpReply, 502, body);
    }

    codeagent::RuntimeBinding const session { request.RuntimeSessionID, request.RuntimeSegmentID };
    if (!answers.empty())
        mirror_.appendCodeAgentRuntimeEvent(
            session, EventKind::messageCompleted, { .Text = answers.back().A, .Role = "user" });
    auto const& reply = *turn.reply;
    auto const criteria = assignCriterionIDs(reply.criteria);
    PlanPreview preview;
    if (reply.done && request.WantDesignPreview)
        preview = authorPlanPreview(context, completions_, planning, reply.spec, criteria);
    if (reply.done)
        mirror_.appendCodeAgentRuntimeEvent(session, EventKind::planUpdated, { .Summary = reply.spec });
    else
        mirror_.appendCodeAgentRuntimeEvent(session, EventKind::questionRequested,
            { .Question = QuestionEvent {
                  .RequestID = fmt::format("{}:question:{}", draft, answers.size()), .Prompt = reply.question } });

    auto body = encodedReply(turn, detected);
    body["DraftID"] = draft;
    body["Criteria"] = json::Raw { json::encode(criteria) };
    body["DesignPreviewHTML"] = preview.html;
    body["DesignPreviewReason"] = preview.reason;
    http::writeJSON(httpReply, 200, body);
}

Result<std::string> InterviewRoute::choosePlanner(codeAgentInterviewRequest const& request) const
{
    auto planner = effectivePlanner(config_, models_, request.Planner);
    if (planner == "opencode") {
        if (launch::normalizeEngineProvider(request.EngineProvider) == "local")
            planner = "local";
        else
            TRY(opencode::unsealOpenRouter(
                { request.OpenRouterBaseURL, request.OpenRouterModel, request.OpenRouterSealedKey }, sealKey_, log_));
    }
    TRY(launch::prepareSubscriptionEnvironment(planner, text::trim(request.SubscriptionCredentialType),
        text::trim(request.SubscriptionSealedCredential), sealKey_));
    return planner;
}

InterviewTurnResult InterviewRoute::ask(Context const& context, PlanningContext const& planning,
    std::vector<lifecycleprompt::InterviewTurn> const& answers, detectedCommands const& detected) const
{
    auto turn
        = runInterviewTurn(context, completions_, planning, answers, detected, answers.size() > maxOptionalAnswers);
    auto const task = answers.empty() ? std::string_view() : text::trim(answers.front().A);
    if (task.empty() || !turn.reply || turn.reply->done || !isGenericTaskRestatement(turn.reply->question))
        return turn;
    turn = runInterviewTurn(context, completions_, planning, answers, detected, true);
    if (turn.reply)
        turn.reply = ensureCompletedInterviewReply(task, *std::move(turn.reply));
    return turn;
}

} // namespace zelvik::lifecycle
