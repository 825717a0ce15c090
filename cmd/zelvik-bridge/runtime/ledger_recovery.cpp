// What the ledger does with the turns that were running when the daemon stopped.

#include "runtime/ledger_sql.h"

namespace zelvik::runtime {

using namespace airuntimeprotocol;

namespace {

constexpr std::int64_t maxClaimedTurns = 25;

struct Classification {
    std::string_view status;
    std::string_view eventIdPrefix; // fixed, so that a repeated pass adds no second event; empty for no event
};

Classification classify(std::string_view surface, std::string_view effectState, bool hasNativeRef, bool hasRequest,
    std::string_view reportedStatus)
{
    // The provider's last status is stored, so only the turn's row was not closed. Continuing would do its work twice.
    auto const status = localAIRuntimeTurnStatus(
        TurnStatus::running, { .Kind = EventKind::statusChanged, .Data = { .Status = std::string(reportedStatus) } });
    if (status != TurnStatus::running)
        return { status, {} };
    // The stage that has asked for this answer ended with the daemon, so continuing the turn would only cost money.
    if (surface.starts_with("lifecycle:"))
        return { TurnStatus::failed, "recovery:stage-ended:" };
    if (effectState == "legacy_running" || (effectState == "started" && !hasNativeRef))
        return { TurnStatus::outcomeUnknown, "recovery:outcome-unknown:" };
    if (effectState == "admitted" && !hasRequest)
        return { TurnStatus::failed, "recovery:prelaunch-failed:" };
    return { TurnStatus::recovering, "recovery:reattach:" };
}

struct strandedTurn {
    TurnKey key;
    Classification classification;
};

Result<std::vector<strandedTurn>> readRunningTurns(DB& db)
{
    auto rows = TRY(readRows(db, R"(
        SELECT t.tenant_id, t.owner_user_id, t.session_id, t.segment_id, t.request_id, s.surface, t.effect_state,
               length(t.native_effect_ref), length(t.execution_request),
               (SELECT json_extract(e.sanitized_data_json, '$.status') FROM ai_runtime_events e
                WHERE e.session_id = t.session_id AND e.segment_id = t.segment_id AND e.kind = 'status.changed'
                    AND t.first_event_sequence > 0 AND e.sequence > t.first_event_sequence
                ORDER BY e.sequence DESC LIMIT 1)
        FROM ai_runtime_turns t JOIN ai_runtime_sessions s ON s.id = t.session_id
        WHERE t.status = 'running' ORDER BY t.created_at)"));
    std::vector<strandedTurn> turns;
    while (TRY(rows.next())) {
        localAIRuntimeScope const scope { static_cast<std::uint64_t>(rows.integer(0)),
            static_cast<std::uint64_t>(rows.integer(1)) };
        turns.push_back({ { scope, std::string(rows.text(2)), std::string(rows.text(3)), std::string(rows.text(4)) },
            classify(rows.text(5), rows.text(6), rows.integer(7) > 0, rows.integer(8) > 0, rows.text(9)) });
    }
    return turns;
}

struct SealedRecovery {
    localAIRuntimeRecovery turn; // without NativeRef and Request
    std::string nativeRef;
    std::string request;
};

Result<std::vector<SealedRecovery>> readRecoveringTurns(DB& db, localAIRuntimeScope scope, std::int64_t limit)
{
    auto rows = TRY(readRows(db, R"(
        SELECT t.session_id, t.segment_id, t.request_id, g.provider_instance_id, t.effect_state, t.native_effect_ref,
               t.execution_request
        FROM ai_runtime_turns t JOIN ai_runtime_segments g ON g.id = t.segment_id
        WHERE t.tenant_id = ? AND t.owner_user_id = ? AND t.status = 'recovering' AND t.execution_request IS NOT NULL
            AND (t.effect_state = 'admitted' OR (t.effect_state = 'started' AND t.native_effect_ref IS NOT NULL))
        ORDER BY t.updated_at LIMIT ?)",
        scope.TenantID, scope.UserID, limit));
    auto const text = [&](int column) { return std::string(rows.text(column)); };
    std::vector<SealedRecovery> turns;
    while (TRY(rows.next())) {
        localAIRuntimeRecovery turn {
            .key = { scope, text(0), text(1), text(2) }, .ProviderID = text(3), .EffectState = text(4)
        };
        turns.push_back({ std::move(turn), std::string(rows.blob(5)), std::string(rows.blob(6)) });
    }
    return turns;
}

Result<localAIRuntimeRecovery> unseal(localAIRuntimeStore const& store, SealedRecovery const& sealed)
{
    auto turn = sealed.turn;
    if (!sealed.nativeRef.empty())
        turn.NativeRef
            = TRY(store.openReference(sealed.nativeRef, referenceBinding(turn.key.sessionId, turn.key.requestId)));
    auto const request
        = TRY(store.openReference(sealed.request, executionBinding(turn.key.sessionId, turn.key.requestId)));
    turn.Request = TRY(json::decode<ExecutionRequest>(request));
    return turn;
}

} // namespace

Result<std::size_t> localAIRuntimeStore::RecoverRunningTurns()
{
    auto const turns = TRY(readRunningTurns(db_));
    for (auto const& [key, classification] : turns) {
        if (auto const prefix = classification.eventIdPrefix; !prefix.empty()) {
            Event event { .EventID = std::string(prefix) + key.requestId,
                .Kind = EventKind::statusChanged,
                .Data = { .Status = std::string(classification.status) } };
            TRY(AppendEvent(key, std::move(event)));
        }
        TRY(CompleteTurn(key, classification.status));
    }
    return turns.size();
}

Result<std::vector<localAIRuntimeRecovery>> localAIRuntimeStore::ClaimRecoveringTurns(Scope scope, std::int64_t limit)
{
    if (!scope.valid())
        return fail("local AI runtime recovery scope is invalid");
    if (limit < 1 || limit > maxClaimedTurns)
        limit = maxClaimedTurns;

    std::vector<localAIRuntimeRecovery> claimed;
    for (auto const& sealed : TRY(readRecoveringTurns(db_, scope, limit))) {
        auto const taken = changeOneRow(db_, R"(
            UPDATE ai_runtime_turns SET status = 'running', updated_at = ?
            WHERE session_id = ? AND request_id = ? AND status = 'recovering')",
            now(), sealed.turn.key.sessionId, sealed.turn.key.requestId);
        if (!taken && taken.error().is(errLocalRuntimeNotFound))
            continue; // another claimer was faster
        TRY(taken);
        if (auto turn = unseal(*this, sealed))
            claimed.push_back(*std::move(turn));
        else
            TRY(parkRecoveredAIRuntimeTurn(sealed.turn, "adapter_reattach_failed"));
    }
    return claimed;
}

Result<> localAIRuntimeStore::parkRecoveredAIRuntimeTurn(
    localAIRuntimeRecovery const& turn, std::string_view reasonCode)
{
    // The turn must end even when its event can't be stored.
    (void)AppendEvent(turn.key,
        { .EventID = fmt::format("recovery:failed:{}:{}", turn.key.requestId, reasonCode),
            .Kind = EventKind::statusChanged,
            .Data = { .Status = TurnStatus::outcomeUnknown, .Code = std::string(reasonCode) } });
    return CompleteTurn(turn.key, TurnStatus::outcomeUnknown);
}

} // namespace zelvik::runtime
