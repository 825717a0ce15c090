#include "services/airuntime/adapters/claude/session.h"

#include "base/text.h"
#include "services/airuntime/adapters/claude/provider_errors.h"
#include "services/airuntime/provider_text.h"

namespace zelvik::airuntime::claude {

using namespace airuntimeprotocol;

namespace {

constexpr std::size_t queueCapacity = 32;
constexpr auto stopTimeout = std::chrono::seconds(5);

// "allow" or "deny", or empty for a word that means neither.
std::string_view canonicalDecision(std::string_view decision)
{
    auto const word = text::toLower(text::trim(decision));
    if (text::isOneOf(word, { "allow", "approve", "approved" }))
        return "allow";
    return text::isOneOf(word, { "deny", "reject", "rejected" }) ? "deny" : "";
}

} // namespace

Session::Session(Context const& context, ExecutionRequest request, NativeSession native,
    std::shared_ptr<Transport> transport, std::shared_ptr<void> untilEnd, std::string folder, std::string eventIdPrefix,
    Clock const& clock)
    : request_(std::move(request))
    , native_(std::move(native))
    , transport_(std::move(transport))
    , untilEnd_(std::move(untilEnd))
    , cancellation_(context)
    , emitter_(request_, std::move(eventIdPrefix), clock)
    , translator_(request_, std::move(folder), emitter_, interactions_)
{
}

EventStream Session::takeStream()
{
    return emitter_.takeStream(queueCapacity);
}

void Session::run(Context const& owner)
{
    OnCancel const endWithOwner(owner, [this] { cancellation_.cancel(); });
    auto const& context = cancellation_.context();
    emitter_.emit(context, EventKind::statusChanged, { .Status = "running" });
    bool ended = false;
    while (!ended) {
        auto const event = native_.Events->pop(context);
        if (!event)
            break;
        if (event->SessionID != nativeRef())
            continue;
        translator_.translate(context, *event);
        ended = endsSession(*event);
    }
    if (!ended && !endsByRequest_ && !context.ended())
        emitter_.finishWithError(safeCode({}), sanitizeProviderError({})); // the helper has ended

    (void)stop(Context::background().withTimeout(stopTimeout));
    untilEnd_.reset();
}

Result<> Session::stop(Context const& context)
{
    endsByRequest_ = true;
    Result<> stopped;
    std::call_once(stopped_, [&] { stopped = transport_->Stop(context, nativeRef()); });
    return sanitized(std::move(stopped));
}

void Session::cancel()
{
    endsByRequest_ = true;
    cancellation_.cancel();
}

Result<> Session::interrupt(Context const& context)
{
    endsByRequest_ = true;
    if (auto interrupted = transport_->Interrupt(context, nativeRef()); !interrupted) {
        endsByRequest_ = false;
        return sanitized(std::move(interrupted));
    }
    emitter_.finish("cancelled");
    return {};
}

Result<> Session::steer(Context const& context, std::string_view message)
{
    if (text::isBlank(message))
        return fail("Claude steer message is required");
    return sanitized(transport_->Steer(context, nativeRef(), message));
}

Result<> Session::resolve(Context const& context, ApprovalResolution const& answer)
{
    auto const approval = TRY(interactions_.answer(answer.RequestID, [&](Interaction const& asked) -> Result<> {
        if (asked.kind != Interaction::Kind::Approval)
            return fail(errInteractionNotPending);
        std::string const decision(canonicalDecision(answer.Decision));
        if (decision.empty())
            return fail("Claude approval decision is unsupported");
        std::string const scope = text::isOneOf(answer.Scope, { "session", "always" }) ? "session" : "once";
        return sanitized(transport_->ResolvePermission(context, nativeRef(), { answer.RequestID, decision, scope }));
    }));
    emitter_.emit(context, EventKind::approvalResolved,
        { .Approval = ApprovalEvent {
              .RequestID = answer.RequestID,
              .Action = approval.subject,
              .Decision = answer.Decision,
              .Scope = answer.Scope,
          } });
    return {};
}

Result<> Session::resolve(Context const& context, QuestionResolution const& answer)
{
    auto const question = TRY(interactions_.answer(answer.RequestID, [&](Interaction const& asked) -> Result<> {
        if (asked.kind != Interaction::Kind::Question)
            return fail(errInteractionNotPending);
        if (text::isBlank(answer.Answer))
            return fail("Claude question answer is required");
        return sanitized(transport_->ResolveQuestion(context, nativeRef(), answer));
    }));
    emitter_.emit(context, EventKind::questionResolved,
        { .Question = QuestionEvent {
              .RequestID = answer.RequestID,
              .Prompt = question.subject,
              .Answer = sanitizeText(answer.Answer),
          } });
    return {};
}

} // namespace zelvik::airuntime::claude
