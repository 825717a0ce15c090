#include "sessions/controls.h"

#include "base/crypto.h"
#include "base/text.h"

namespace zelvik::sessions {

using namespace airuntimeprotocol;
using runtime::localAIRuntimeResolution;
using text::quote;

namespace {

// The decisions that pages send, in the terms that adapters know.
constexpr struct {
    std::string_view sent;
    std::string_view decision;
    std::string_view scope;
    bool overridesScope; // otherwise the scope is only a default
} decisions[] = {
    { "allow", "allow", "once", false },
    { "deny", "deny", "once", false },
    { "reject", "deny", "once", false },
    { "approve_once", "allow", "once", true },
    { "always_allow", "allow", "session", true },
    { "approve_session", "allow", "session", true },
};

void normalizeApproval(localAIRuntimeResolution& answer)
{
    answer.Decision = text::toLower(text::trim(answer.Decision));
    answer.Scope = text::toLower(text::trim(answer.Scope));
    for (auto const& [sent, decision, scope, overridesScope] : decisions) {
        if (answer.Decision != sent)
            continue;
        answer.Decision = decision;
        if (overridesScope || answer.Scope.empty())
            answer.Scope = scope;
        return;
    }
}

Result<EventEnvelope> resolutionEvent(InteractionID const& id, localAIRuntimeResolution const& answer)
{
    EventEnvelope event { .EventID = TRY(crypto::newUuid()) };
    if (id.kind == "approval") {
        event.Kind = EventKind::approvalResolved;
        event.Data.Approval = ApprovalEvent {
            .RequestID = id.requestKey, .Action = "approval", .Decision = answer.Decision, .Scope = answer.Scope
        };
    } else {
        event.Kind = EventKind::questionResolved;
        event.Data.Question
            = QuestionEvent { .RequestID = id.requestKey, .Prompt = "Question", .Answer = answer.Answer };
    }
    return event;
}

} // namespace

std::string logFields(InteractionID const& id)
{
    return fmt::format("session={} request={} kind={}", quote(id.sessionId), quote(id.requestKey), quote(id.kind));
}

Result<> TurnControls::resolve(
    Context const& context, Caller const& caller, InteractionID const& id, localAIRuntimeResolution answer)
{
    auto const logStage = [&](std::string_view stage) {
        diagnostics_("runtime_resolution_stage {} stage={}", logFields(id), quote(stage));
    };
    bool const isApproval = id.kind == "approval";

    logStage("validation");
    if (isApproval)
        TRY(validateApproval(id, answer));
    else if (text::isBlank(answer.Answer))
        return fail(errInvalidRequest);

    logStage("provider_query");
    auto const providerId = providerForLocalSession(runtime_, caller, id.sessionId);
    diagnostics_("runtime_resolution_stage {} stage=\"provider_lookup\" provider={}", logFields(id),
        quote(providerId.value_or("")));
    if (!providerId)
        return finishResolution(id, "provider_not_found", fail(providerId.error()));
    auto const provider = runtime_.registry.Resolve(context, *providerId);
    if (!provider)
        return finishResolution(id, "provider_not_found", fail(errUnknownResource));

    logStage("request_store");
    auto const request = failsAs(errUnknownResource, runtime_.ledger.ResolveRequest(caller.scope, id, answer));
    if (!request)
        return finishResolution(id, "request_not_found", fail(request.error()));
    if (request->alreadyResolved)
        return {};

    logStage("provider_response");
    auto& adapter = *provider->adapter;
    auto const delivered = isApproval
        ? adapter.ResolveApproval(context, request->segmentId, { id.requestKey, answer.Decision, answer.Scope })
        : adapter.ResolveQuestion(context, request->segmentId, { id.requestKey, answer.Answer });
    if (!delivered) {
        (void)runtime_.ledger.ReopenRequest(caller.scope, id);
        return finishResolution(id, "provider_error", fail(errUpstreamFailed));
    }
    if (auto event = resolutionEvent(id, answer))
        (void)runtime_.ledger.AppendEvent({ caller.scope, id.sessionId, request->segmentId }, *std::move(event));
    return finishResolution(id, "success", {});
}

Result<> TurnControls::validateApproval(InteractionID const& id, localAIRuntimeResolution& answer)
{
    normalizeApproval(answer);
    diagnostics_("runtime_resolution_validation session={} request={} decision={} scope={}", quote(id.sessionId),
        quote(id.requestKey), quote(answer.Decision), quote(answer.Scope));
    if (!text::isOneOf(answer.Decision, { "allow", "deny" }))
        return finishResolution(id, "invalid_decision", fail(errInvalidRequest));
    if (!text::isOneOf(answer.Scope, { "once", "session" }))
        return finishResolution(id, "invalid_scope", fail(errInvalidRequest));
    return {};
}

Result<> TurnControls::finishResolution(InteractionID const& id, std::string_view result, Result<> outcome)
{
    diagnostics_("runtime_resolution_finish {} result={}", logFields(id), quote(result));
    return outcome;
}

Result<> TurnControls::control(Context const& context, Caller const& caller, std::string_view sessionId,
    std::string_view operation, ControlRequest const& request)
{
    if (request.SegmentID.empty())
        return fail(errInvalidRequest);
    bool const steers = operation == "steer";
    auto const turn = running_.find({ caller.scope, std::string(sessionId), request.SegmentID, {} });
    if (turn && !steers) {
        turn->stop(request.SegmentID);
        diagnostics_(
            "runtime_control_finish session={} operation={} result=\"stopped\"", quote(sessionId), quote(operation));
        return {};
    }
    auto const providerId = TRY(providerForLocalSession(runtime_, caller, sessionId));
    auto const describing = context.withTimeout(localAIRuntimeDescribeTimeout);
    auto const provider = TRY(failsAs(errUnknownResource, runtime_.registry.Resolve(describing, providerId)));
    auto const session
        = TRY(failsAs(errUnknownResource, runtime_.ledger.LoadAdmission(caller.scope, sessionId, provider.instance)));
    if (session.segment.ID != request.SegmentID)
        return fail(errUnknownResource);

    auto const& capabilities = provider.instance.Capabilities;
    if (steers ? !capabilities.Steer || text::isBlank(request.Input) : !capabilities.Interrupt)
        return fail(errConflict);

    auto const detached = Context::background().withTimeout(localAIRuntimeControlTimeout);
    if (turn)
        turn->waitUntilStarted(detached);
    auto const outcome = steers ? provider.adapter->Steer(detached, request.SegmentID, request.Input)
                                : provider.adapter->Interrupt(detached, request.SegmentID);
    diagnostics_("runtime_control_finish session={} operation={} result={}", quote(sessionId), quote(operation),
        quote(outcome ? "success" : "provider_error"));
    return failsAs(errUpstreamFailed, outcome);
}

} // namespace zelvik::sessions
