#include "permission/permission_routes.h"

#include "base/text.h"

namespace zelvik::permission {

namespace {

struct permissionRequestBody {
    std::string RunID;
    std::string ConversationID;
    std::string Kind;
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

void refuseOrigin(http::Request&, http::Reply& reply)
{
    http::writePlainError(reply, 403, "origin not allowed");
}

} // namespace

void PermissionRoutes::registerRoutes(api::RouteTable& routes)
{
    routes.add({ "/internal/permission-request", api::Guard::internalSecret(), api::Profile::All,
        std::bind_front(&PermissionRoutes::handleInternalPermissionRequest, this) });
    routes.add({ "/code-agent/permission-decision", api::Guard::listedOrigin(refuseOrigin), api::Profile::All,
        std::bind_front(&PermissionRoutes::handleCodeAgentPermissionDecision, this) });
}

// The run, not the request, says where the agent works and what it may do.
void PermissionRoutes::handleInternalPermissionRequest(http::Request& request, http::Reply& reply)
{
    auto body = http::readJSON<permissionRequestBody>(request);
    if (!body)
        return http::writeError(reply, 400, "bad JSON: " + body.error().text());
    auto const runId = text::trim(body->RunID);
    auto const conversationId = text::trim(body->ConversationID);
    auto const run = findRun_ && !runId.empty() ? findRun_(runId) : std::nullopt;

    permissionAsk ask { .Kind = body->Kind.empty() ? "permission" : std::move(body->Kind) };
    if (run) {
        ask.GenKey = run->ID;
        ask.SessionKey = run->ConversationID == 0 ? run->ID : std::to_string(run->ConversationID);
        ask.Posture = run->Posture;
    } else {
        ask.GenKey = conversationId.empty() ? runId : conversationId;
        ask.SessionKey = ask.GenKey;
    }
    ask.Signals = deriveSignals(body->ToolName, body->ToolInput, run ? run->Folder : "");
    ask.Question = std::move(body->Question);
    ask.Options = std::move(body->Options);

    auto const generation = generations_.get(ask.GenKey);
    diagnostics_("permission_request kind={} run_correlated={} conversation_correlated={} generation_found={}",
        text::quote(ask.Kind), !runId.empty(), !conversationId.empty(), generation != nullptr);
    if (!run && !generation) {
        permissionDecision const nobodyThere { .Verdict = permissionVerdict::deny,
            .Reason = "No active Zelvik question UI is attached to this request." };
        return http::writeJSON(reply, 200, nobodyThere);
    }
    auto notification = run ? buildNeedsInputNotify(*run, generation) : std::nullopt;
    http::writeJSON(reply, 200, broker_.request(request.context, generation, std::move(notification), std::move(ask)));
}

void PermissionRoutes::handleCodeAgentPermissionDecision(http::Request& request, http::Reply& reply)
{
    if (request.method != "POST")
        return http::writeError(reply, 405, "POST only");
    auto body = http::readJSON<DecisionBody>(request);
    if (!body)
        return http::writeError(reply, 400, "bad JSON: " + body.error().text());
    permissionDecision decision {
        .Verdict = text::toLower(text::trim(body->Verdict)),
        .Scope = text::toLower(text::trim(body->Scope)),
        .Answer = std::move(body->Answer),
        .UpdatedInput = std::move(body->UpdatedInput),
    };
    if (!text::isOneOf(decision.Verdict, { permissionVerdict::allow, permissionVerdict::deny }))
        return http::writeError(reply, 400, "verdict must be allow or deny");
    if (!broker_.resolve(text::trim(body->ReqID), std::move(decision)))
        return http::writeError(
            reply, 404, "no pending request with that id (it may have been answered, timed out, or the run stopped)");
    http::writeJSON(reply, 200, json::Object { { "ok", true } });
}

} // namespace zelvik::permission
