// The durable record of the AI runtime: sessions, their provider segments, turns, events, and the approvals and
// questions that wait for an answer. It lives in the ai_runtime_* tables of the cache, and never deletes a row.
#pragma once

#include "core/cache_schema.h"
#include "runtime/errors.h"
#include "runtime/ledger_records.h"

#include <mutex>

namespace zelvik::runtime {

// All that the ledger keeps of an error event's message: a provider's own text may hold paths or secrets.
inline constexpr char genericErrorMessage[] = "The AI runtime could not complete this request.";

inline constexpr std::int64_t maxEventsPerPage = 500;

// The 32 bytes of ai-runtime.key, which is created when missing. Bridges that start together get the same key.
Result<std::string> loadOrCreateLocalAIRuntimeKey(Path const& localDataFolder);

// Thread-safe. Operations are short and can't be cancelled, so that a turn can still be closed after its context has
// ended. Each is one transaction unless noted, and fails with errLocalRuntimeNotFound when its row is missing or not in
// the state that the operation needs.
class localAIRuntimeStore {
public:
    using Scope = localAIRuntimeScope;
    using Event = airuntimeprotocol::EventEnvelope;
    using Instance = airuntimeprotocol::ProviderInstance;

    localAIRuntimeStore(localAIRuntimeStore const&) = delete;
    ~localAIRuntimeStore();

    // ---- Sessions and segments

    // Creates a session on a ready desktop instance, or returns the one with the same ClientRequestID.
    Result<localAIRuntimeAdmission> Admit(Scope, localAIRuntimeAdmissionRequest, Instance const&);

    // The same, and also on the hosted instance.
    Result<localAIRuntimeAdmission> admitLifecycleAudit(Scope, localAIRuntimeAdmissionRequest, Instance const&);

    // Appends a segment for the instance and model, unless a turn is active or a request is pending. A repeated
    // ClientRequestID returns its segment for as long as that is the current one.
    Result<localAIRuntimeAdmission> TransitionSegment(
        Scope, std::string_view sessionId, localAIRuntimeSegmentTransitionRequest, Instance const&);

    Result<StoredSession> LoadSession(Scope, std::string_view sessionId) const;

    // The same with the instance's location and capabilities. The instance must be the current segment's.
    Result<StoredSession> LoadAdmission(Scope, std::string_view sessionId, Instance const&) const;

    Result<std::vector<localAIRuntimeSegment>> ListSegments(Scope, std::string_view sessionId) const; // oldest first

    // The provider's own session id, sealed in the segment. Setting a blank one changes nothing.
    Result<> SetNativeSessionRef(TurnKey const&, std::string_view ref);
    Result<std::string> NativeSessionRef(TurnKey const&) const;

    // ---- Turns. Recovery relies on these calls being made in this order.

    // Creates the turn, or returns the one with this request id unchanged.
    Result<BegunTurn> BeginTurn(TurnKey const&);

    // Only the first call has an effect.
    Result<> SetTurnFirstEventSequence(TurnKey const&, std::uint64_t sequence);

    Result<> BindTurnExecutionRequest(TurnKey const&, airuntimeprotocol::ExecutionRequest const&);

    // Call this just before the provider is started or resumed.
    Result<> MarkTurnEffectStarted(TurnKey const&);

    // Stores the provider's session id in the turn and in the segment.
    Result<> BindTurnNativeEffectRef(TurnKey const&, std::string_view ref);

    // Overwrites any earlier status. When no turn of the session is active any more, nobody is waiting for its pending
    // requests, so they become resolved. If the write fails, it is repeated before the next turn or segment selection,
    // which the turn would otherwise block.
    Result<> CompleteTurn(TurnKey const&, std::string_view status);

    // ---- Recovery. These use one transaction for each step.

    // At the daemon's start: marks each running turn of every account as recovering, failed or of unknown outcome.
    // Returns their number.
    Result<std::size_t> RecoverRunningTurns();

    // In the background, after the start and once a day: drops the execution requests of turns that were closed more
    // than 30 days ago, a few at a time. Then creates the index that the two functions around this one need to be fast.
    Result<> dropOldRequests(Context const&);

    // Marks up to `limit` (at most 25) recovering turns as running and returns them. Parks one that can't be unsealed.
    Result<std::vector<localAIRuntimeRecovery>> ClaimRecoveringTurns(Scope, std::int64_t limit);

    // Ends a turn that can't be continued as "outcome_unknown", after an event with the reason.
    Result<> parkRecoveredAIRuntimeTurn(localAIRuntimeRecovery const&, std::string_view reasonCode);

    // ---- Events

    // Numbers, sanitises, validates and stores the event, and returns it as stored, with the session id as its
    // LogicalConversationID. A known EventID returns the earlier event and changes nothing.
    Result<Event> AppendEvent(TurnKey const&, Event);

    // Stores all of the events or none, and is several times faster than one call for each.
    Result<std::vector<Event>> AppendEvents(TurnKey const&, std::vector<Event>);

    // AppendEvent in the scope that owns the session, whatever the key's is.
    Result<Event> AppendInternalEvent(TurnKey, Event);

    // In sequence order. A limit outside 1 to 500 means 200.
    Result<std::vector<Event>> ListEvents(
        Scope, std::string_view sessionId, std::uint64_t after, std::int64_t limit) const;
    Result<std::vector<Event>> ListSegmentEvents(TurnKey const&, std::uint64_t after, std::int64_t limit) const;

    // The first 500 events from `first` through `last`; a `last` of 0 means no upper bound.
    Result<std::vector<Event>> ListTurnEvents(
        Scope, std::string_view sessionId, std::uint64_t first, std::uint64_t last) const;

    // ---- Requests, opened by "approval.requested" and "question.requested".

    Result<ResolvedRequest> ResolveRequest(Scope, InteractionID const&, localAIRuntimeResolution const&);

    // Makes a resolved request pending again, unless the session's turns have ended. Finding none is not an error.
    Result<> ReopenRequest(Scope, InteractionID const&);

    // ---- Sealing. A value opens only with the additional data that it was sealed with.

    Result<std::string> sealReference(std::string_view plaintext, std::string_view additionalData) const;
    Result<std::string> openReference(std::string_view sealed, std::string_view additionalData) const;

private:
    friend Result<std::unique_ptr<localAIRuntimeStore>> newLocalAIRuntimeStore(DB&, std::string, Clock const&);
    localAIRuntimeStore(DB&, std::string key, Clock const&);

    struct UnclosedTurn {
        TurnKey key;
        std::string status;
    };
    void closeRemainingTurns();

    Result<localAIRuntimeAdmission> admitSession(Scope, localAIRuntimeAdmissionRequest, Instance const&);
    std::string now() const; // as the ledger stores times

    DB& db_;
    std::string key_;
    Clock const& clock_;

    std::mutex mutex_;                        // guards unclosedTurns_
    std::vector<UnclosedTurn> unclosedTurns_; // whose CompleteTurn() failed
};

Result<std::unique_ptr<localAIRuntimeStore>> newLocalAIRuntimeStore(DB&, std::string key, Clock const& = systemClock());

} // namespace zelvik::runtime
