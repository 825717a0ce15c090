#include "sessions/turn_recorder.h"

#include "base/crypto.h"

#include <algorithm>

namespace zelvik::sessions {

using namespace airuntimeprotocol;
namespace TurnStatus = runtime::TurnStatus;

TurnRecorder::TurnRecorder(runtime::Runtime& runtime, runtime::localAIRuntimeScope scope, std::string sessionId,
    std::string segmentId, std::string requestId)
    : runtime_(runtime)
    , scope_(scope)
    , sessionId_(std::move(sessionId))
    , segmentId_(std::move(segmentId))
    , requestId_(std::move(requestId))
{
}

Result<EventEnvelope> TurnRecorder::append(Event event)
{
    return runtime_.ledger.AppendEvent(scope_, sessionId_, segmentId_, std::move(event));
}

Result<> TurnRecorder::appendFromProvider(
    Context const& context, Event first, EventStream& stream, OnStored const& onStored)
{
    auto queued = stream.takeQueued();
    queued.push_front(std::move(first));
    TRY(context.check());

    auto const publish = [&](Event const& stored) {
        status_ = runtime::localAIRuntimeTurnStatus(status_, stored);
        hasProviderEvents_ = true;
        onStored(stored);
    };
    // The commit is most of an append's cost, so a provider that is faster than the ledger gets one for many events.
    if (queued.size() > 1) {
        if (auto const stored
            = runtime_.ledger.AppendEvents(scope_, sessionId_, segmentId_, { queued.begin(), queued.end() })) {
            std::ranges::for_each(*stored, publish);
            return {};
        }
    }
    for (auto& event : queued)
        publish(TRY(append(std::move(event))));
    return {};
}

void TurnRecorder::complete()
{
    (void)runtime_.ledger.CompleteTurn(scope_, sessionId_, requestId_, status_); // it repeats a failed write itself
}

EventEnvelope TurnRecorder::completeAsFailed()
{
    return completeWith(TurnStatus::failed,
        { .EventID = "error:" + crypto::newUuid().value_or(requestId_),
            .Kind = EventKind::error,
            .Data = { .Message = runtime::genericErrorMessage, .Code = "execution_failed" } });
}

EventEnvelope TurnRecorder::completeAsInterrupted()
{
    return completeWith(TurnStatus::interrupted,
        { .EventID = "interrupted:" + requestId_,
            .Kind = EventKind::statusChanged,
            .Data = { .Status = TurnStatus::interrupted } });
}

EventEnvelope TurnRecorder::completeWith(std::string_view status, Event event)
{
    // What the reader gets when the append fails.
    event.SchemaVersion = SchemaVersion;
    event.LogicalConversationID = sessionId_;
    event.SegmentID = segmentId_;
    event.Sequence = 1;
    event.OccurredAt = runtime_.clock.now();

    auto stored = append(event).value_or(event);
    status_ = status;
    complete();
    return stored;
}

} // namespace zelvik::sessions
