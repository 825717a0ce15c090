// The ledger's turns and native references.

#include "base/text.h"
#include "runtime/ledger_sql.h"

namespace zelvik::runtime {

using namespace airuntimeprotocol;

namespace {

// The limit for the encoded JSON, before it is sealed.
constexpr std::size_t maxExecutionRequestSize = 256 << 10;

// Shared by the two methods that store a reference. The owner is part of the condition, so another
// user's segment gives no changed row, which the callers turn into errLocalRuntimeNotFound.
constexpr auto setSegmentReference = R"(
    UPDATE ai_runtime_segments SET native_session_ref = ?, updated_at = ?
    WHERE id = ? AND session_id = ? AND tenant_id = ? AND owner_user_id = ?)";

} // namespace

// Folds one event into a turn's status. A failure is final, and an interruption is not undone by a
// later "completed". The result can be the view passed as current, so the text behind that must
// outlive it.
std::string_view localAIRuntimeTurnStatus(std::string_view current, EventEnvelope const& event)
{
    if (current == TurnStatus::failed || event.Kind == EventKind::error)
        return TurnStatus::failed;
    if (event.Kind != EventKind::statusChanged)
        return current;
    // Providers differ in case and spacing: " Completed " is read as "completed".
    auto const status = text::toLower(text::trim(event.Data.Status));
    if (text::isOneOf(status, { "error", "failed" }))
        return TurnStatus::failed;
    if (text::isOneOf(status, { "canceled", "cancelled", "interrupted" }))
        return TurnStatus::interrupted;
    // Only a running turn can complete. With "cancelled" first and "completed" after it, the turn
    // stays interrupted.
    if (status == "completed" && current == TurnStatus::running)
        return TurnStatus::completed;
    return current;
}

// Can be repeated: the insert does nothing for a stored turn, and the query then returns its range
// with existed set. The new row's owner and session are copied from the segment, so a segment of
// another user or session inserts nothing, and without a stored turn the query fails with
// errLocalRuntimeNotFound.
Result<BegunTurn> localAIRuntimeStore::BeginTurn(TurnKey const& key)
{
    // Runs before the transaction because each remembered turn is closed in a writing transaction
    // of its own.
    closeRemainingTurns();
    return transact(db_, [&](sqlite::Connection& connection) -> Result<BegunTurn> {
        // The effect state is given because its default is "legacy_running" in a migrated table.
        auto const inserted = TRY(connection.run(R"(
            INSERT INTO ai_runtime_turns (session_id, tenant_id, owner_user_id, request_id, segment_id, status,
                effect_state, created_at, updated_at)
            SELECT session_id, tenant_id, owner_user_id, ?1, id, 'running', 'admitted', ?2, ?2
            FROM ai_runtime_segments WHERE id = ?3 AND session_id = ?4 AND tenant_id = ?5 AND owner_user_id = ?6
            ON CONFLICT DO NOTHING)",
            key.requestId, now(), key.segmentId, key.sessionId, key.scope.TenantID, key.scope.UserID));
        auto const turn = TRY(firstRow(connection.query(R"(
            SELECT first_event_sequence, last_event_sequence FROM ai_runtime_turns
            WHERE session_id = ? AND request_id = ? AND tenant_id = ? AND owner_user_id = ?)",
            key.sessionId, key.requestId, key.scope.TenantID, key.scope.UserID)));
        return BegunTurn { static_cast<std::uint64_t>(turn.integer(0)), static_cast<std::uint64_t>(turn.integer(1)),
            inserted == 0 };
    });
}

// Keeps the first value that is not 0. Later calls still succeed, so this can be called for each
// event: after 1, the values 2 and 3 change only updated_at.
Result<> localAIRuntimeStore::SetTurnFirstEventSequence(TurnKey const& key, std::uint64_t sequence)
{
    return changeOneRow(db_, R"(
        UPDATE ai_runtime_turns
        SET first_event_sequence = IIF(first_event_sequence = 0, ?, first_event_sequence), updated_at = ?
        WHERE session_id = ? AND request_id = ? AND tenant_id = ? AND owner_user_id = ?)",
        sequence, now(), key.sessionId, key.requestId, key.scope.TenantID, key.scope.UserID);
}

// Allowed only until the effect starts, so the stored request is the one the effect was started
// with. Afterwards no row matches and the result is errLocalRuntimeNotFound.
Result<> localAIRuntimeStore::BindTurnExecutionRequest(TurnKey const& key, ExecutionRequest const& request)
{
    auto const encoded = json::encode(request);
    if (encoded.size() > maxExecutionRequestSize)
        return fail("local AI runtime execution request is invalid");
    // The binding ends in "execution", so the request cannot be exchanged with the native
    // reference sealed for the same turn.
    auto const sealed = TRY(sealReference(encoded, executionBinding(key.sessionId, key.requestId)));
    return changeOneRow(db_, R"(
        UPDATE ai_runtime_turns SET execution_request = ?, updated_at = ?
        WHERE session_id = ? AND request_id = ? AND tenant_id = ? AND owner_user_id = ?
            AND effect_state = 'admitted')",
        sqlite::Blob { sealed }, now(), key.sessionId, key.requestId, key.scope.TenantID, key.scope.UserID);
}

// Works once per turn. The condition on the state makes a second call fail, so two callers cannot
// both start the effect.
Result<> localAIRuntimeStore::MarkTurnEffectStarted(TurnKey const& key)
{
    return changeOneRow(db_, R"(
        UPDATE ai_runtime_turns SET effect_state = 'started', updated_at = ?
        WHERE session_id = ? AND request_id = ? AND tenant_id = ? AND owner_user_id = ?
            AND effect_state = 'admitted')",
        now(), key.sessionId, key.requestId, key.scope.TenantID, key.scope.UserID);
}

// Stores the reference for the segment, which later turns use, and for the turn, which recovery
// uses. Both are written or neither is.
Result<> localAIRuntimeStore::BindTurnNativeEffectRef(TurnKey const& key, std::string_view ref)
{
    if (text::isBlank(ref))
        return fail("local AI runtime native effect reference is required");
    // Each copy is bound to its own row, so the text is sealed twice. Both are done before the
    // transaction, and a failure here writes nothing.
    auto const forSegment = TRY(sealReference(ref, referenceBinding(key.sessionId, key.segmentId)));
    auto const forTurn = TRY(sealReference(ref, referenceBinding(key.sessionId, key.requestId)));
    return transact(db_, [&](sqlite::Connection& connection) -> Result<> {
        // Must stay first: it checks the owner of the session, which the turn's update below does
        // not repeat.
        TRY(oneRowChanged(connection.run(setSegmentReference, sqlite::Blob { forSegment }, now(), key.segmentId,
            key.sessionId, key.scope.TenantID, key.scope.UserID)));
        return oneRowChanged(connection.run(R"(
            UPDATE ai_runtime_turns SET native_effect_ref = ?, updated_at = ?
            WHERE session_id = ? AND request_id = ? AND effect_state = 'started')",
            sqlite::Blob { forTurn }, now(), key.sessionId, key.requestId));
    });
}

// A blank reference counts as nothing to store and leaves the present one in place.
Result<> localAIRuntimeStore::SetNativeSessionRef(TurnKey const& key, std::string_view ref)
{
    if (text::isBlank(ref))
        return {};
    auto const sealed = TRY(sealReference(ref, referenceBinding(key.sessionId, key.segmentId)));
    return changeOneRow(db_, setSegmentReference, sqlite::Blob { sealed }, now(), key.segmentId, key.sessionId,
        key.scope.TenantID, key.scope.UserID);
}

// A missing segment, another user's and one without a reference all give errLocalRuntimeNotFound.
// The other two errors mean that a reference is stored but cannot be opened.
Result<std::string> localAIRuntimeStore::NativeSessionRef(TurnKey const& key) const
{
    auto const segment = TRY(firstRow(readRows(db_, R"(
        SELECT native_session_ref FROM ai_runtime_segments
        WHERE id = ? AND session_id = ? AND tenant_id = ? AND owner_user_id = ? AND length(native_session_ref) > 0)",
        key.segmentId, key.sessionId, key.scope.TenantID, key.scope.UserID)));
    auto ref = openReference(segment.blob(0), referenceBinding(key.sessionId, key.segmentId));
    if (!ref) {
        return fail("local AI runtime native session reference is {}",
            ref.error().is(Cause::Syntax) ? "corrupt" : "unavailable");
    }
    return ref;
}

// Stores the status as given, without checking the turn's present one, and takes the session's
// last sequence number as the turn's end.
Result<> localAIRuntimeStore::CompleteTurn(TurnKey const& key, std::string_view status)
{
    auto closed = transact(db_, [&](sqlite::Connection& connection) -> Result<> {
        TRY(oneRowChanged(connection.run(R"(
            UPDATE ai_runtime_turns
            SET status = ?1, updated_at = ?2,
                last_event_sequence = (SELECT s.last_event_sequence FROM ai_runtime_sessions s WHERE s.id = session_id)
            WHERE session_id = ?3 AND request_id = ?4 AND tenant_id = ?5 AND owner_user_id = ?6)",
            status, now(), key.sessionId, key.requestId, key.scope.TenantID, key.scope.UserID)));
        // Runs after the update, so this turn counts as active only if its new status does.
        // Requests belong to the session, so they stay pending while another turn may still need
        // them.
        if (!TRY(hasActiveTurn(connection, key.sessionId))) {
            TRY(connection.run(R"(
                UPDATE ai_runtime_requests SET status = 'resolved', decided_at = ?1, updated_at = ?1
                WHERE session_id = ?2 AND status = 'pending')",
                now(), key.sessionId));
        }
        return {};
    });
    // A turn that was not found would not be found later either. After another failure it would
    // stay active and block the session, so it is remembered for closeRemainingTurns().
    if (!closed && !closed.error().is(errLocalRuntimeNotFound)) {
        std::lock_guard lock(mutex_);
        unclosedTurns_.push_back({ key, std::string(status) });
    }
    return closed;
}

// Tries each remembered turn once. Failures are not reported, so the caller goes on regardless.
void localAIRuntimeStore::closeRemainingTurns()
{
    std::unique_lock lock(mutex_);
    // Takes the whole list and releases the lock first, because CompleteTurn locks the same mutex
    // and appends to the list when it fails again.
    auto const turns = std::exchange(unclosedTurns_, {});
    lock.unlock();
    for (auto const& [key, status] : turns)
        (void)CompleteTurn(key, status); // remembers it again when it fails
}

} // namespace zelvik::runtime
