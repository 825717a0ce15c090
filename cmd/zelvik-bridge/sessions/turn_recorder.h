// Writes one turn's events and its end to the ledger. Used for new turns and for those re-attached after a restart.
#pragma once

#include "runtime/runtime.h"

namespace zelvik::sessions {

inline constexpr Duration localAIRuntimeTurnTimeout = std::chrono::hours(8);

// The turn's status after one more event of its provider. It starts as "running"; "failed" overrides "interrupted",
// which overrides "completed".
std::string_view localAIRuntimeTurnStatus(std::string_view current, airuntimeprotocol::EventEnvelope const&);

class TurnRecorder {
public:
    using Event = airuntimeprotocol::EventEnvelope;

    TurnRecorder(runtime::Runtime&, runtime::localAIRuntimeScope, std::string sessionId, std::string segmentId,
        std::string requestId);

    // Both return the event as stored. Only the provider's events decide the turn's status.
    Result<Event> append(Event);
    Result<Event> appendFromProvider(Event);

    bool hasProviderEvents() const { return hasProviderEvents_; }
    bool hasFinalStatus() const { return status_ != runtime::TurnStatus::running; }

    // Ends the turn with the provider's final status.
    void complete();

    // These end the turn after an event of their own, and return that event even when it could not be stored.
    Event completeAsFailed();
    Event completeAsInterrupted();

private:
    Event completeWith(std::string_view status, Event);

    runtime::Runtime& runtime_;
    runtime::localAIRuntimeScope const scope_;
    std::string const sessionId_;
    std::string const segmentId_;
    std::string const requestId_;
    std::string_view status_ = runtime::TurnStatus::running;
    bool hasProviderEvents_ = false;
};

} // namespace zelvik::sessions
