// What the ledger does with the turns that were running when the daemon stopped.

#include "base/time_text.h"
#include "runtime/ledger_sql.h"
#include "runtime/recovery_statements.h"

namespace zelvik::runtime {

using namespace airuntimeprotocol;

namespace {

constexpr std::int64_t maxClaimedTurns = 25;

constexpr auto requestLifetime = std::chrono::days(30);

// Of closed turns that are cleaned up at once: few enough that no other bridge notices the write lock.
constexpr std::int64_t turnsPerCleanUp = 50;
constexpr auto cleanUpPause = std::chrono::milliseconds(20);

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
    auto rows = TRY(readRows(db, recoveryStatements::findRunning));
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
    auto rows = TRY(readRows(db, recoveryStatements::findRecovering, scope.TenantID, scope.UserID, limit));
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

// Drops the requests of the next turns after the given row that were closed before the given time. Returns the last
// row, or 0 when none is left.
Result<std::int64_t> dropNextRequests(Context const& context, DB& db, std::int64_t after, std::string_view time)
{
    std::int64_t last = 0;
    {
        auto rows = TRY(db.read(context, R"(
            SELECT rowid, updated_at, execution_request FROM ai_runtime_turns
            WHERE rowid > ? AND execution_request IS NOT NULL AND status NOT IN ('running', 'recovering')
            ORDER BY rowid LIMIT ?)",
            after, turnsPerCleanUp));
        // All that follow are newer. Looking at their times would read their requests too.
        while (TRY(rows.next()) && rows.text(1) < time) {
            last = rows.integer(0);
            (void)rows.blob(2); // the disk is read now, and not while the write lock is held
        }
    }
    if (last == 0)
        return 0;
    auto const drop = [&](sqlite::Connection& connection) -> Result<> {
        TRY(connection.run(R"(
            UPDATE ai_runtime_turns SET execution_request = NULL
            WHERE rowid > ? AND rowid <= ? AND execution_request IS NOT NULL
                AND status NOT IN ('running', 'recovering'))",
            after, last));
        return {};
    };
    TRY(db.write(context, drop));
    return last;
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

Result<> localAIRuntimeStore::dropOldRequests(Context const& context)
{
    auto const time = formatRfc3339(clock_.now() - requestLifetime);
    std::int64_t row = 0;
    do {
        TRY(context.sleep(cleanUpPause)); // others may be waiting to write
        row = TRY(dropNextRequests(context, db_, row, time));
    } while (row != 0);
    // Last, because it reads every turn while it holds the write lock.
    return db_.write(
        context, [](sqlite::Connection& connection) { return connection.script(recoveryStatements::createIndex); });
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
