// Writes one turn's events and its end to the ledger. Used for new turns and for those re-attached after a restart.
#pragma once

#include "runtime/runtime.h"

namespace zelvik::sessions {

inline constexpr Duration localAIRuntimeTurnTimeout = std::chrono::hours(8);

class TurnRecorder {
public:
    using Event = airuntimeprotocol::EventEnvelope;

    TurnRecorder(runtime::Runtime&, runtime::TurnKey);

    // For an event that is not the provider's, and so doesn't decide the turn's status. Returns it as stored.
    Result<Event> append(Event);

    // Stores the event and those that are queued behind it, up to the first that the ledger refuses, and passes each to
    // the callback. Stores nothing once the context has ended: what a provider reports then is caused by the
    // cancellation, and is not its result.
    using OnStored = std::function<void(Event const&)>;
    Result<> appendFromProvider(Context const&, Event, airuntimeprotocol::EventStream&, OnStored const&);

    bool hasProviderEvents() const { return hasProviderEvents_; }
    bool hasFinalStatus() const { return status_ != runtime::TurnStatus::running; }
    bool hasFailed() const { return status_ == runtime::TurnStatus::failed; }

    // The code and the message of the provider's last error. For the log only: the ledger keeps no message.
    std::string const& providerError() const { return providerError_; }

    // Ends the turn with the provider's final status.
    void complete();

    // These end the turn after an event of their own, and return that event even when it could not be stored. An empty
    // code stands for an unknown cause.
    Event completeAsFailed(std::string code = {});
    Event completeAsInterrupted();

private:
    void explain(Event& error);
    Event completeWith(std::string_view status, Event);

    runtime::Runtime& runtime_;
    runtime::TurnKey const key_;
    std::string_view status_ = runtime::TurnStatus::running;
    bool hasProviderEvents_ = false;
    std::string providerError_;
};

} // namespace zelvik::sessions
