#include "sessions/turn_recorder.h"

#include "base/crypto.h"
#include "base/text.h"
#include "lib/airuntimeprotocol/failure_code.h"

#include <algorithm>

namespace zelvik::sessions {

using namespace airuntimeprotocol;
namespace TurnStatus = runtime::TurnStatus;

TurnRecorder::TurnRecorder(runtime::Runtime& runtime, runtime::TurnKey key)
    : runtime_(runtime)
    , key_(std::move(key))
{
}

Result<EventEnvelope> TurnRecorder::append(Event event)
{
    return runtime_.ledger.AppendEvent(key_, std::move(event));
}

Result<> TurnRecorder::appendFromProvider(
    Context const& context, Event first, EventStream& stream, OnStored const& onStored)
{
    auto queued = stream.takeQueued();
    queued.push_front(std::move(first));
    TRY(context.check());
    for (auto& event : queued) {
        if (event.Kind == EventKind::error)
            explain(event);
    }

    auto const publish = [&](Event const& stored) {
        status_ = runtime::localAIRuntimeTurnStatus(status_, stored);
        hasProviderEvents_ = true;
        onStored(stored);
    };
    // The commit is most of an append's cost, so a provider that is faster than the ledger gets one for many events.
    if (queued.size() > 1) {
        if (auto const stored = runtime_.ledger.AppendEvents(key_, { queued.begin(), queued.end() })) {
            std::ranges::for_each(*stored, publish);
            return {};
        }
    }
    for (auto& event : queued)
        publish(TRY(append(std::move(event))));
    return {};
}

// Pages get nothing but the code, so one that only says who has failed is replaced by the cause.
void TurnRecorder::explain(Event& error)
{
    auto& code = error.Data.Code;
    providerError_ = fmt::format("{}: {}", code, error.Data.Message);
    auto const cause = failureCodeOf(error.Data.Message);
    if (!cause.empty() && text::isOneOf(code, { "", "provider", "provider_error", "opencode" }))
        code = cause;
}

void TurnRecorder::complete()
{
    (void)runtime_.ledger.CompleteTurn(key_, status_); // it repeats a failed write itself
}

EventEnvelope TurnRecorder::completeAsFailed(std::string code)
{
    return completeWith(TurnStatus::failed,
        { .EventID = "error:" + crypto::newUuid().value_or(key_.requestId),
            .Kind = EventKind::error,
            .Data = { .Message = runtime::genericErrorMessage,
                .Code = code.empty() ? "execution_failed" : std::move(code) } });
}

EventEnvelope TurnRecorder::completeAsInterrupted()
{
    return completeWith(TurnStatus::interrupted,
        { .EventID = "interrupted:" + key_.requestId,
            .Kind = EventKind::statusChanged,
            .Data = { .Status = TurnStatus::interrupted } });
}

EventEnvelope TurnRecorder::completeWith(std::string_view status, Event event)
{
    // What the reader gets when the append fails.
    event.SchemaVersion = SchemaVersion;
    event.LogicalConversationID = key_.sessionId;
    event.SegmentID = key_.segmentId;
    event.Sequence = 1;
    event.OccurredAt = runtime_.clock.now();

    auto stored = append(event).value_or(event);
    status_ = status;
    complete();
    return stored;
}

} // namespace zelvik::sessions
