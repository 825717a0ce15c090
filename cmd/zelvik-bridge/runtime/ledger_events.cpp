// The ledger's events, and the requests that they open.

#include "base/text.h"
#include "base/time_text.h"
#include "lib/airuntimeprotocol/redaction.h"
#include "runtime/append_statements.h"
#include "runtime/ledger_sql.h"

#include <limits>

namespace zelvik::runtime {

using namespace airuntimeprotocol;

namespace {

// 256 << 10 is 262,144 bytes, measured on the encoded JSON that is stored.
constexpr std::size_t maxEventDataSize = 256 << 10;
constexpr std::size_t maxResolutionSize = 16 << 10;
constexpr std::int64_t defaultEventsPerPage = 200;
// SQLite integers are signed, so larger unsigned bounds are lowered to this before they are bound.
constexpr std::uint64_t maxSequence = std::numeric_limits<std::int64_t>::max();

std::string safeLocalRuntimeErrorCode(std::string_view code)
{
    code = text::trim(code);
    // The code is kept or replaced as a whole: " rate_limit " becomes "rate_limit", but "Rate
    // limit" has a capital and a space and becomes "execution_failed".
    bool const safe = !code.empty() && code.size() <= 64
        && code.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789-_") == std::string_view::npos;
    return std::string(safe ? code : "execution_failed");
}

Result<> sanitizeLocalRuntimeEvent(EventEnvelope& event)
{
    if (text::isBlank(event.EventID))
        return fail("AI runtime event ID is required");
    // Assigning a new payload also empties the fields that are not named here, so nothing else
    // from the provider gets through.
    if (event.Kind == EventKind::error)
        event.Data = { .Message = genericErrorMessage, .Code = safeLocalRuntimeErrorCode(event.Data.Code) };
    return {};
}

// The row's columns are sequence, delivery_id, kind, sanitized_data_json and occurred_at.
Result<EventEnvelope> hydrateLocalRuntimeEvent(
    sqlite::Rows const& row, std::string_view sessionId, std::string_view segmentId)
{
    auto const occurredAt = TRY(parseRfc3339(row.text(4)));
    auto data = TRY(json::decode<EventData>(row.text(3)));
    EventEnvelope event { .SchemaVersion = SchemaVersion,
        .EventID = std::string(row.text(1)),
        .LogicalConversationID = std::string(sessionId),
        .SegmentID = std::string(segmentId),
        .Sequence = static_cast<std::uint64_t>(row.integer(0)),
        .OccurredAt = occurredAt,
        .Kind = std::string(row.text(2)),
        .Data = std::move(data) };
    // A stored row has to pass the same validation as a new event. One that doesn't makes the
    // whole read fail, not just its own entry.
    TRY(event.Validate());
    return event;
}

// `after` is exclusive and `through` is inclusive. The defaults cover the whole session.
struct EventRange {
    std::string_view segmentId; // empty for all segments
    std::uint64_t after = 0;
    std::uint64_t through = maxSequence;
    std::int64_t limit = 0;
};

Result<std::vector<EventEnvelope>> listEvents(
    DB& db, localAIRuntimeScope scope, std::string_view sessionId, EventRange const& range)
{
    // A limit that is out of range is not clamped: 501 gives 200 events, not 500.
    auto const limit = range.limit >= 1 && range.limit <= maxEventsPerPage ? range.limit : defaultEventsPerPage;
    // The IN condition lets one statement serve both uses: an empty segment id equals the first
    // element for each row, another one matches only the rows of that segment.
    auto rows = TRY(readRows(db, R"(
        SELECT sequence, delivery_id, kind, sanitized_data_json, occurred_at, segment_id FROM ai_runtime_events
        WHERE tenant_id = ? AND owner_user_id = ? AND session_id = ? AND sequence > ? AND sequence <= ?
            AND ? IN ('', segment_id)
        ORDER BY sequence LIMIT ?)",
        scope.TenantID, scope.UserID, sessionId, std::min(range.after, maxSequence),
        std::min(range.through, maxSequence), range.segmentId, limit));
    std::vector<EventEnvelope> events;
    while (TRY(rows.next())) {
        // Reserving inside the loop means that an empty page allocates nothing. After the first
        // row the call has no effect.
        events.reserve(limit); // an envelope is large, so growing the list would cost more than reading it
        events.push_back(TRY(hydrateLocalRuntimeEvent(rows, sessionId, rows.text(5))));
    }
    return events;
}

// Appends events within one transaction.
struct EventWriter {
    // The connection and the text views are borrowed, so a writer must not outlive the transaction
    // or the key that it was made from.
    sqlite::Connection& connection;
    localAIRuntimeScope scope;
    std::string_view sessionId;
    std::string_view segmentId;
    Time time;
    // Callers leave this out of the braces. It is computed from `time`, which must therefore be
    // declared before it. All events of a batch share it as the time of their changes.
    std::string now = formatRfc3339(time);

    Result<EventEnvelope> append(EventEnvelope) const;

    Result<std::uint64_t> takeNextSequence() const;
    Result<> insert(EventEnvelope const&) const;
    Result<> projectRequestTx(EventEnvelope const&) const;

    using OptionalText = std::optional<std::string_view>;
    Result<> openRequest(std::string_view kind, std::string_view key, OptionalText action, OptionalText prompt) const;
    Result<> closeRequest(std::string_view kind, std::string_view key) const;
};

Result<EventEnvelope> EventWriter::append(EventEnvelope event) const
{
    TRY(sanitizeLocalRuntimeEvent(event));
    // The search comes before a number is taken, so a repeated delivery leaves no gap in the
    // sequence. It also skips the projection: a repeated "approval.requested" doesn't make an
    // answered request pending again. Within a batch, a second event with the same id gets the
    // first one back.
    auto earlier
        = TRY(connection.query(appendStatements::findDelivery, sessionId, event.EventID, scope.TenantID, scope.UserID));
    if (TRY(earlier.next()))
        return hydrateLocalRuntimeEvent(earlier, sessionId, segmentId);

    event.SchemaVersion = SchemaVersion;
    event.LogicalConversationID = sessionId;
    event.SegmentID = segmentId;
    // If a later step fails, the transaction is undone and the number is free again.
    event.Sequence = TRY(takeNextSequence());
    // An event without a time gets that of the writer; a provider's own time is kept.
    if (event.OccurredAt == Time {})
        event.OccurredAt = time;
    TRY(event.Validate());
    TRY(insert(event));
    TRY(projectRequestTx(event));
    return event;
}

Result<std::uint64_t> EventWriter::takeNextSequence() const
{
    // The join proves that the segment belongs to the session and the session to the scope. Later
    // statements of the transaction rely on this and can select by session id alone.
    auto const session = TRY(
        firstRow(connection.query(appendStatements::readSequence, sessionId, segmentId, scope.TenantID, scope.UserID)));
    // The counter belongs to the session, not the segment: if the last event of one segment was
    // 41, the first of the next segment is 42.
    auto const next = session.integer(0) + 1;
    TRY(connection.run(appendStatements::writeSequence, next, now, sessionId));
    return static_cast<std::uint64_t>(next);
}

Result<> EventWriter::insert(EventEnvelope const& event) const
{
    auto const data = json::encode(event.Data);
    if (data.size() > maxEventDataSize)
        return fail("AI runtime event payload is invalid");
    return oneRowChanged(connection.run(appendStatements::insertEvent, sessionId, scope.TenantID, scope.UserID,
        segmentId, event.Sequence, event.EventID, event.Kind, data, formatRfc3339(event.OccurredAt)));
}

// The event is valid, so it has the payload of its kind.
Result<> EventWriter::projectRequestTx(EventEnvelope const& event) const
{
    // Either payload may be empty, so each is only dereferenced once the kind is known.
    auto const& approval = event.Data.Approval;
    auto const& question = event.Data.Question;
    if (event.Kind == EventKind::approvalRequested)
        return openRequest("approval", approval->RequestID, approval->Action, std::nullopt);
    if (event.Kind == EventKind::questionRequested)
        return openRequest("question", question->RequestID, std::nullopt, question->Prompt);
    if (event.Kind == EventKind::approvalResolved)
        return closeRequest("approval", approval->RequestID);
    if (event.Kind == EventKind::questionResolved)
        return closeRequest("question", question->RequestID);
    return {};
}

// A tool's request ids start again with each of its processes, so a known key is a new request.
Result<> EventWriter::openRequest(
    std::string_view kind, std::string_view key, OptionalText action, OptionalText prompt) const
{
    // If key "7" was answered before and is requested again, its row becomes pending with the new
    // action or prompt, and the old answer and decision time are cleared. Otherwise the new
    // request would look answered. Only created_at still tells of the first one. Insert and update
    // both change one row, so the check holds for either.
    return oneRowChanged(connection.run(R"(
        INSERT INTO ai_runtime_requests (session_id, tenant_id, owner_user_id, segment_id, request_key, kind, status,
            action, prompt, created_at, updated_at)
        VALUES (?, ?, ?, ?, ?, ?, 'pending', ?, ?, ?, ?)
        ON CONFLICT (session_id, request_key) DO UPDATE
        SET segment_id = excluded.segment_id, kind = excluded.kind, status = 'pending', action = excluded.action,
            prompt = excluded.prompt, sanitized_response_json = NULL, decided_at = NULL,
            updated_at = excluded.updated_at)",
        sessionId, scope.TenantID, scope.UserID, segmentId, key, kind, action, prompt, now, now));
}

Result<> EventWriter::closeRequest(std::string_view kind, std::string_view key) const
{
    // Finding no pending row is normal: ResolveRequest() may have stored the answer before the
    // provider reports it. The status condition then keeps that answer's decision time. The kind
    // condition stops an approval event from closing a question with the same key.
    TRY(connection.run(R"(
        UPDATE ai_runtime_requests SET status = 'resolved', decided_at = ?, updated_at = ?
        WHERE session_id = ? AND request_key = ? AND kind = ? AND status = 'pending')",
        now, now, sessionId, key, kind));
    return {};
}

} // namespace

Result<EventEnvelope> localAIRuntimeStore::AppendEvent(TurnKey const& key, Event event)
{
    return transact(db_, [&](sqlite::Connection& connection) {
        return EventWriter { connection, key.scope, key.sessionId, key.segmentId, clock_.now() }.append(
            std::move(event));
    });
}

Result<std::vector<EventEnvelope>> localAIRuntimeStore::AppendEvents(TurnKey const& key, std::vector<Event> events)
{
    return transact(db_, [&](sqlite::Connection& connection) -> Result<std::vector<Event>> {
        EventWriter const writer { connection, key.scope, key.sessionId, key.segmentId, clock_.now() };
        // Each event is replaced by its stored form, in the caller's order. The first failure
        // leaves the callback with an error, which undoes the events before it.
        for (auto& event : events)
            event = TRY(writer.append(std::move(event)));
        // The list is captured by reference, so without the move it would be copied.
        return std::move(events);
    });
}

Result<EventEnvelope> localAIRuntimeStore::AppendInternalEvent(TurnKey key, Event event)
{
    auto const owner = [&]() -> Result<Scope> {
        // Both ids must match, so a segment of another session is not found. The lookup runs
        // before AppendEvent() opens its transaction, which checks the scope that was found here
        // once more.
        auto const row = TRY(firstRow(
            readRows(db_, "SELECT tenant_id, owner_user_id FROM ai_runtime_segments WHERE id = ? AND session_id = ?",
                key.segmentId, key.sessionId)));
        return Scope { static_cast<std::uint64_t>(row.integer(0)), static_cast<std::uint64_t>(row.integer(1)) };
    };
    key.scope = TRY(owner());
    return AppendEvent(key, std::move(event));
}

Result<std::vector<EventEnvelope>> localAIRuntimeStore::ListEvents(
    Scope scope, std::string_view sessionId, std::uint64_t after, std::int64_t limit) const
{
    return listEvents(db_, scope, sessionId, { .after = after, .limit = limit });
}

Result<std::vector<EventEnvelope>> localAIRuntimeStore::ListSegmentEvents(
    TurnKey const& key, std::uint64_t after, std::int64_t limit) const
{
    return listEvents(db_, key.scope, key.sessionId, { .segmentId = key.segmentId, .after = after, .limit = limit });
}

Result<std::vector<EventEnvelope>> localAIRuntimeStore::ListTurnEvents(
    Scope scope, std::string_view sessionId, std::uint64_t first, std::uint64_t last) const
{
    // Turns the inclusive `first` into the exclusive `after`: 5 and 9 become after 4 and through
    // 9, which gives events 5 to 9. A `first` of 0 stays 0, since subtracting 1 would wrap around
    // to the largest number.
    return listEvents(db_, scope, sessionId,
        { .after = first ? first - 1 : 0, .through = last ? last : maxSequence, .limit = maxEventsPerPage });
}

Result<ResolvedRequest> localAIRuntimeStore::ResolveRequest(
    Scope scope, InteractionID const& id, localAIRuntimeResolution const& resolution)
{
    return transact(db_, [&](sqlite::Connection& connection) -> Result<ResolvedRequest> {
        // This query checks the kind and the scope, so the update below needs only the session and
        // the key.
        auto const row = TRY(firstRow(connection.query(R"(
            SELECT segment_id, status FROM ai_runtime_requests
            WHERE session_id = ? AND request_key = ? AND kind = ? AND tenant_id = ? AND owner_user_id = ?)",
            id.sessionId, id.requestKey, id.kind, scope.TenantID, scope.UserID)));
        ResolvedRequest request { std::string(row.text(0)), row.text(1) != "pending" };
        // A second answer is not an error, but it changes nothing: the first one stays, and the
        // caller learns of it from the flag.
        if (request.alreadyResolved)
            return request;

        auto const response = json::encode(resolution);
        if (response.size() > maxResolutionSize)
            return fail("AI runtime response is invalid");
        // The numbered parameters let ?2 serve twice, so the decision and the update carry the
        // same time.
        TRY(connection.run(R"(
            UPDATE ai_runtime_requests
            SET status = 'resolved', sanitized_response_json = ?1, decided_at = ?2, updated_at = ?2
            WHERE session_id = ?3 AND request_key = ?4)",
            response, now(), id.sessionId, id.requestKey));
        return request;
    });
}

Result<> localAIRuntimeStore::ReopenRequest(Scope scope, InteractionID const& id)
{
    return transact(db_, [&](sqlite::Connection& connection) -> Result<> {
        // The turn may have ended while the answer was on its way. Nothing would then resolve the request again, and it
        // would block every later segment selection. Sessions of code-agent runs have requests but no turns.
        if (!TRY(hasActiveTurn(connection, id.sessionId))
            && TRY(hasRow(connection.query("SELECT 1 FROM ai_runtime_turns WHERE session_id = ?", id.sessionId))))
            return {};
        // Clears what ResolveRequest() wrote, so that the next answer counts as the first again.
        // The kind and the scope are part of the condition because nothing before this has checked
        // them. A request that is still pending is left as it is.
        TRY(connection.run(R"(
            UPDATE ai_runtime_requests
            SET status = 'pending', sanitized_response_json = NULL, decided_at = NULL, updated_at = ?
            WHERE session_id = ? AND request_key = ? AND kind = ? AND tenant_id = ? AND owner_user_id = ?
                AND status = 'resolved')",
            now(), id.sessionId, id.requestKey, id.kind, scope.TenantID, scope.UserID));
        return {};
    });
}

} // namespace zelvik::runtime
