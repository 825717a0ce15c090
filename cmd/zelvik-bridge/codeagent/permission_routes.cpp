#include "codeagent/permission_routes.h"
#include "codeagent/unattended_build.h"

#include "base/text.h"
#include "runs/permission_ask.h"

namespace zelvik::codeagent {
namespace {

struct permissionRequestBody {
    std::string RunID;
    std::string ConversationID;
    std::string Kind; // "permission" if empty
    std::string ToolName;
    json::Object ToolInput;
    std::string Question;
    std::vector<std::string> Options;

    static constexpr auto fields = json::fields(json::field("RunID", &permissionRequestBody::RunID),
        json::field("ConversationID", &permissionRequestBody::ConversationID),
        json::field("Kind", &permissionRequestBody::Kind), json::field("ToolName", &permissionRequestBody::ToolName),
        json::field("ToolInput", &permissionRequestBody::ToolInput),
        json::field("Question", &permissionRequestBody::Question),
        json::field("Options", &permissionRequestBody::Options));
};

struct DecisionBody {
    std::string ReqID;
    std::string Verdict;
    std::string Scope;
    std::string Answer;
    json::Object UpdatedInput;

    static constexpr auto fields = json::fields(json::field("ReqID", &DecisionBody::ReqID),
        json::field("Verdict", &DecisionBody::Verdict), json::field("Scope", &DecisionBody::Scope),
        json::field("Answer", &DecisionBody::Answer), json::field("UpdatedInput", &DecisionBody::UpdatedInput));
};

std::string normalized(std::string_view text)
{
    return text::toLower(text::trim(text));
}

} // namespace

void PermissionRoutes::registerRoutes(api::RouteTable& routes)
{
    routes.add({ "/internal/permission-request", api::Guard::internalSecret(), api::Profile::All,
        std::bind_front(&PermissionRoutes::handleInternalPermissionRequest, this) });
    auto const refuse
        = [](http::Request&, http::Reply& reply) { http::writePlainError(reply, 403, "origin not allowed"); };
    routes.add({ "/code-agent/permission-decision", api::Guard::listedOrigin(refuse), api::Profile::All,
        std::bind_front(&PermissionRoutes::handleCodeAgentPermissionDecision, this) });
}

void PermissionRoutes::handleInternalPermissionRequest(http::Request& request, http::Reply& reply)
{
    auto body = http::readJSON<permissionRequestBody>(request);
    if (!body)
        return http::writeError(reply, 400, "bad JSON: " + body.error().text());
    std::string const runID(text::trim(body->RunID));
    std::string const conversationID(text::trim(body->ConversationID));
    auto const run = runs_.codeAgents().get(runID);
    if (run && body->ToolName == "AskUserQuestion" && isUnattendedBuild(run->record()))
        return http::writeJSON(reply, 200,
            permission::permissionDecision { .Verdict = permission::Verdict::allow, .Answer = answerOfNobody });

    permission::permissionAsk ask;
    std::string folder;
    if (run) {
        auto const record = run->record();
        ask = runs::permissionAskOf(record);
        folder = record.runDir();
    } else {
        ask.SessionKey = ask.GenKey = conversationID.empty() ? runID : conversationID;
        ask.Posture = permission::Posture::automatic;
    }
    if (!body->Kind.empty())
        ask.Kind = body->Kind;
    ask.Question = std::move(body->Question);
    ask.Options = std::move(body->Options);
    ask.Signals = permission::deriveSignals(body->ToolName, body->ToolInput, folder);

    auto const generation = generations_.get(ask.GenKey);
    diagnostics_("permission_request kind={} run_correlated={} conversation_correlated={} generation_found={}",
        text::quote(ask.Kind), !runID.empty(), !conversationID.empty(), generation != nullptr);
    if (!run && !generation)
        return http::writeJSON(reply, 200,
            permission::permissionDecision { .Verdict = permission::Verdict::deny,
                .Reason = "No active Zelvik question UI is attached to this request." });
    auto const notification = run ? runs::buildNeedsInputNotify(*run, generation) : permission::needsInputNotify();
    http::writeJSON(reply, 200,
        askUser(broker_, request.context, generation, notification, std::move(ask), run ? run->record().Mode : ""));
}

void PermissionRoutes::handleCodeAgentPermissionDecision(http::Request& request, http::Reply& reply)
{
    if (!http::requireMethod(request, reply, "POST"))
        return;
    auto body = http::readJSON<DecisionBody>(request);
    if (!body)
        return http::writeError(reply, 400, "bad JSON: " + body.error().text());
    auto const verdict = normalized(body->Verdict);
    if (!text::isOneOf(verdict, { permission::Verdict::allow, permission::Verdict::deny }))
        return http::writeError(reply, 400, "verdict must be allow or deny");
    bool const resolved = broker_.resolve(text::trim(body->ReqID),
        { .Verdict = verdict,
            .Scope = normalized(body->Scope),
            .Answer = std::move(body->Answer),
            .UpdatedInput = std::move(body->UpdatedInput) });
    if (!resolved)
        return http::writeError(
            reply, 404, "no pending request with that id (it may have been answered, timed out, or the run stopped)");
    http::writeJSON(reply, 200, json::Object { { "ok", true } });
}

} // namespace zelvik::codeagent
