// The ledger's sessions and segments.

#include "base/crypto.h"
#include "base/text.h"
#include "runtime/ledger_sql.h"

#include <algorithm>

namespace zelvik::runtime {

using namespace airuntimeprotocol;

namespace {

using AdmissionRequest = localAIRuntimeAdmissionRequest;
using TransitionRequest = localAIRuntimeSegmentTransitionRequest;

// Counted in bytes, since it is compared with std::string::size(). An id of 128 bytes passes and
// one of 129 is refused.
constexpr std::size_t maxIdSize = 128;
constexpr std::size_t maxInstanceIdSize = 160;

// readSegment() reads these by position, 0 to 7, so a change of order here needs the same change
// there. A new column also shifts the numbers 8 to 18 in readSession(). Queries that use the list
// must give the segment table the alias g.
constexpr char segmentColumns[] = "g.id, g.session_id, g.sequence, g.provider_instance_id, g.provider, g.runner_ref, "
                                  "g.model, g.native_session_ref";

// Selects a session with its current segment. The arguments are the key column's value, the tenant and the user.
std::string selectSessionBy(std::string_view keyColumn)
{
    // The column name becomes part of the SQL text, so it must be a fixed name from the code,
    // while the value is bound as an argument. The join yields one row per segment, and the
    // descending sort keeps the highest: of the sequences 1, 2 and 3, the row with 3. A session
    // without a segment yields no row at all.
    return fmt::format(R"(
        SELECT {}, s.client_request_id, s.logical_conversation_id, s.feature, s.surface, s.status, s.permission_posture,
               s.tool_profile, s.data_policy, s.resource_type, s.resource_ref, s.last_event_sequence
        FROM ai_runtime_sessions s JOIN ai_runtime_segments g ON g.session_id = s.id
        WHERE s.{} = ? AND s.tenant_id = ? AND s.owner_user_id = ?
        ORDER BY g.sequence DESC LIMIT 1)",
        segmentColumns, keyColumn);
}

// Reads the row that the cursor is on and doesn't advance it. The query must select segmentColumns
// first.
localAIRuntimeSegment readSegment(sqlite::Rows const& row)
{
    auto const text = [&](int column) { return std::string(row.text(column)); };
    return { .ID = text(0),
        .SessionID = text(1),
        .Sequence = static_cast<std::uint64_t>(row.integer(2)),
        .ProviderInstanceID = text(3),
        .Provider = text(4),
        .RunnerRef = text(5),
        .Model = text(6),
        .NativeSessionRef = std::string(row.blob(7)) };
}

// Takes the query's Result unopened, so that a failed query and an absent row both reach the
// caller as an error. Location and ProviderCapabilities stay empty here; onInstance() or
// LoadAdmission() fills them in.
Result<StoredSession> readSession(Result<sqlite::Rows> rows)
{
    auto const row = TRY(firstRow(std::move(rows)));
    auto const text = [&](int column) { return std::string(row.text(column)); };
    auto segment = readSegment(row);
    // The provider fields come from the segment, because the session's row has none. The session's
    // own columns start at 8, after the eight of the segment, and column 8 goes into StoredSession
    // itself.
    localAIRuntimeAdmission admission { .ID = segment.SessionID,
        .SegmentID = segment.ID,
        .ProviderInstanceID = segment.ProviderInstanceID,
        .LogicalConversationID = text(9),
        .Feature = text(10),
        .Surface = text(11),
        .Status = text(12),
        .PermissionPosture = text(13),
        .ToolProfile = text(14),
        .DataPolicy = text(15),
        .ResourceType = text(16),
        .ResourceRef = text(17),
        .Provider = segment.Provider,
        .Model = segment.Model,
        .RunnerRef = segment.RunnerRef,
        .LastEventSequence = static_cast<std::uint64_t>(row.integer(18)),
        .SegmentResumable = !segment.NativeSessionRef.empty() };
    return StoredSession { text(8), std::move(admission), std::move(segment) };
}

// Overwrites what the instance determines and leaves the model, the ids and the session's own
// fields alone. The stored row isn't touched, so callers must write the same values themselves
// where they are to last.
localAIRuntimeAdmission onInstance(localAIRuntimeAdmission admission, ProviderInstance const& instance)
{
    admission.ProviderInstanceID = instance.ID;
    admission.Provider = instance.Provider;
    admission.RunnerRef = instance.RunnerID;
    admission.Location = instance.Location;
    admission.ProviderCapabilities = instance.Capabilities;
    return admission;
}

// Changes the given strings in place. Each trimmed text is built as a new string first, so no
// string is overwritten while it is being read.
void trimAll(std::same_as<std::string> auto&... texts)
{
    ((texts = std::string(text::trim(texts))), ...);
}

bool isReadyOnDesktop(ProviderInstance const& instance)
{
    return instance.Location == "desktop" && instance.Health.ready();
}

// An empty model passes even when the instance lists no models, so a segment can be stored without
// one.
bool offersModel(ProviderInstance const& instance, std::string_view model)
{
    return model.empty() || std::ranges::find(instance.Models, model, &ModelDescriptor::ID) != instance.Models.end();
}

// Checks the request and fills in its defaults.
Result<> normalize(AdmissionRequest& request, localAIRuntimeScope scope, ProviderInstance const& instance)
{
    if (!scope.valid() || text::isBlank(request.ClientRequestID) || text::isBlank(request.Feature)
        || text::isBlank(request.Surface))
        return fail("AI runtime admission identity is incomplete");
    // Trimmed before it is used as a key, so a retry that sends " a1 " finds the session that "a1"
    // has created.
    trimAll(request.ClientRequestID, request.TransitionClientRequestID, request.ResourceType, request.ResourceRef);
    // Only the upper limit is checked, because an empty id is valid and means that the admission
    // makes no selection.
    if (request.TransitionClientRequestID.size() > maxIdSize)
        return fail("AI runtime transition identity is invalid");
    if (!ValidResourceContext(request.ResourceType, request.ResourceRef))
        return fail("AI runtime resource context is invalid");
    // Must come before the check below, which doesn't accept an empty posture.
    if (request.PermissionPosture.empty())
        request.PermissionPosture = "ask";
    if (!text::isOneOf(request.PermissionPosture, { "ask", "auto", "auto-outward", "auto-accept-edits" }))
        return fail("AI runtime permission posture is invalid");
    if (!offersModel(instance, request.Model))
        return fail("AI runtime model is unavailable");
    trimAll(request.Model);
    // This happens before anyone knows whether the session exists. When it does, the generated id
    // is dropped, because the stored session is returned with its own.
    if (text::isBlank(request.LogicalConversationID))
        request.LogicalConversationID = "conversation:" + TRY(crypto::newUuid());
    return {};
}

// The kind stays attached to the error, so callers can test for it with is() and needn't parse the
// message, which reads "kind: reason".
std::unexpected<Error> refuse(ErrorKind const& kind, std::string_view reason)
{
    return fail(Error(fmt::format("{}: {}", kind.message(), reason), kind));
}

std::unexpected<Error> conflict(std::string_view reason)
{
    return refuse(errLocalRuntimeSegmentTransitionConflict, reason);
}

// The statements of one admission or selection.
struct SessionWriter {
    // The connection and the instance are held by reference, so a writer must not outlive the
    // transaction callback that creates it.
    sqlite::Connection& connection;
    localAIRuntimeScope scope;
    ProviderInstance const& instance;
    // Taken once per writer, so that all rows written by one admission or selection carry the same
    // time.
    std::string now;

    // Reads through the transaction's own connection, so the decision to insert rests on the same
    // state that the insert then changes. LoadSession() runs the same query outside a transaction.
    Result<StoredSession> loadAdmissionTx(std::string_view keyColumn, std::string_view key) const
    {
        return readSession(connection.query(selectSessionBy(keyColumn), key, scope.TenantID, scope.UserID));
    }

    Result<localAIRuntimeAdmission> create(AdmissionRequest const&) const;
    Result<localAIRuntimeAdmission> admitAgain(localAIRuntimeAdmission, std::string_view model) const;
    Result<localAIRuntimeAdmission> select(std::string_view sessionId, TransitionRequest const&) const;

    Result<> checkIdle(std::string_view sessionId) const;
    Result<> insertSegment(localAIRuntimeAdmission const&, std::uint64_t sequence) const;
    Result<> insertTransition(localAIRuntimeAdmission const&, std::string_view selectionId) const;
};

// Writes the session, then its first segment, then the selection if there is one, because the
// later rows carry the ids of the earlier ones. SegmentResumable and LastEventSequence keep their
// defaults, as a new segment has no native session and no events.
Result<localAIRuntimeAdmission> SessionWriter::create(AdmissionRequest const& request) const
{
    localAIRuntimeAdmission admission { .ID = TRY(crypto::newUuid()) };
    admission.SegmentID = TRY(crypto::newUuid());
    admission.LogicalConversationID = request.LogicalConversationID;
    admission.Feature = request.Feature;
    admission.Surface = request.Surface;
    admission.Status = "active";
    admission.PermissionPosture = request.PermissionPosture;
    admission.ToolProfile = request.ToolProfile;
    admission.DataPolicy = request.DataPolicy;
    admission.ResourceType = request.ResourceType;
    admission.ResourceRef = request.ResourceRef;
    admission.Model = request.Model;

    TRY(within("create local AI runtime session",
        connection.run(R"(
            INSERT INTO ai_runtime_sessions (id, tenant_id, owner_user_id, client_request_id, logical_conversation_id,
                feature, surface, status, permission_posture, tool_profile, data_policy, resource_type, resource_ref,
                created_at, updated_at)
            VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?))",
            admission.ID, scope.TenantID, scope.UserID, request.ClientRequestID,
            text::trim(request.LogicalConversationID), text::trim(request.Feature), text::trim(request.Surface),
            admission.Status, request.PermissionPosture, text::trim(request.ToolProfile),
            text::trim(request.DataPolicy), request.ResourceType, request.ResourceRef, now, now)));
    TRY(within("create local AI runtime segment", insertSegment(admission, 1)));
    // Without this row, a retry of the same admission would reach select(), find no earlier
    // selection and add segment 2. With it, the retry gets segment 1 back.
    if (auto const& selectionId = request.TransitionClientRequestID; !selectionId.empty())
        TRY(within("record initial local AI runtime selection", insertTransition(admission, selectionId)));
    return onInstance(std::move(admission), instance);
}

// Handles a repeated admission that makes no selection. It never switches segments: the request
// must fit the current one.
Result<localAIRuntimeAdmission> SessionWriter::admitAgain(localAIRuntimeAdmission stored, std::string_view model) const
{
    // The comparison is exact, so a retry without a model doesn't match a segment stored with
    // "m1". The error carries the current segment's id, which tells the caller what the session is
    // bound to.
    if (stored.ProviderInstanceID != instance.ID || stored.RunnerRef != instance.RunnerID || stored.Model != model) {
        auto const mismatch = fail(errLocalRuntimeAdmissionSegmentMismatch).error();
        return fail(mismatch.withDetail(localRuntimeSegmentMismatchError { stored.SegmentID }));
    }
    // The instance and the runner are the same here and only the provider's name differs, so the
    // row is corrected and the segment keeps its id.
    if (stored.Provider != instance.Provider) {
        TRY(within("update local AI runtime segment provider identity",
            connection.run("UPDATE ai_runtime_segments SET provider = ?, updated_at = ? WHERE id = ?",
                instance.Provider, now, stored.SegmentID)));
        stored.ProviderIdentityHealed = true;
    }
    return onInstance(std::move(stored), instance);
}

// Makes a new segment current, or returns the current one when the same selection is repeated. A
// new selection adds a segment even if it names the provider and model already in use.
Result<localAIRuntimeAdmission> SessionWriter::select(
    std::string_view sessionId, TransitionRequest const& request) const
{
    auto const session = TRY(loadAdmissionTx("id", sessionId));
    if (session.admission.Status != "active" || session.segment.Sequence == 0)
        return conflict("session is not active");
    auto admission = onInstance(session.admission, instance);
    admission.Model = request.Model;

    auto earlier = TRY(connection.query(R"(
        SELECT provider_instance_id, model, segment_id FROM ai_runtime_segment_transitions
        WHERE session_id = ? AND client_request_id = ?)",
        sessionId, request.ClientRequestID));
    // This comes before checkIdle(), so that a retry succeeds even when a turn has started since
    // the first attempt.
    if (TRY(earlier.next())) {
        if (earlier.text(0) != request.ProviderInstanceID || earlier.text(1) != request.Model)
            return conflict("request target differs from its original target");
        // If t1 chose segment A and t2 then chose B, a retry of t2 returns B, but a retry of t1 is
        // a conflict: answering it with A would name a segment that is no longer current.
        if (earlier.text(2) != session.segment.ID)
            return conflict("request was superseded by a later selection");
        return admission;
    }

    TRY(checkIdle(sessionId));
    // The admission was copied from the old segment, so its id and resumable flag must be
    // replaced. The new row gets no native session reference.
    admission.SegmentID = TRY(crypto::newUuid());
    admission.SegmentResumable = false;
    // The higher sequence alone makes the segment current: after 3 comes 4, which
    // selectSessionBy() then picks. The older rows stay as they are.
    TRY(within("create local AI runtime segment transition", insertSegment(admission, session.segment.Sequence + 1)));
    TRY(within("record local AI runtime segment transition", insertTransition(admission, request.ClientRequestID)));
    return admission;
}

// Both checks cover the whole session, not just its current segment, and run on the connection
// that inserts the new segment afterwards.
Result<> SessionWriter::checkIdle(std::string_view sessionId) const
{
    if (TRY(hasActiveTurn(connection, sessionId)))
        return conflict("a turn is active");
    constexpr auto pending = "SELECT 1 FROM ai_runtime_requests WHERE session_id = ? AND status = 'pending'";
    if (TRY(hasRow(connection.query(pending, sessionId))))
        return conflict("an interaction is pending");
    return {};
}

// The provider's identity is taken from the instance and not from the admission, because create()
// calls this before onInstance() has filled those fields.
Result<> SessionWriter::insertSegment(localAIRuntimeAdmission const& admission, std::uint64_t sequence) const
{
    return oneRowChanged(connection.run(R"(
        INSERT INTO ai_runtime_segments (id, session_id, tenant_id, owner_user_id, sequence, provider_instance_id,
            provider, runner_ref, model, created_at, updated_at)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?))",
        admission.SegmentID, admission.ID, scope.TenantID, scope.UserID, sequence, instance.ID, instance.Provider,
        instance.RunnerID, admission.Model, now, now));
}

// Stores the target along with the id, so that select() can tell a true retry from an id reused
// for another provider or model.
Result<> SessionWriter::insertTransition(localAIRuntimeAdmission const& admission, std::string_view selectionId) const
{
    return oneRowChanged(connection.run(R"(
        INSERT INTO ai_runtime_segment_transitions (session_id, tenant_id, owner_user_id, client_request_id, segment_id,
            provider_instance_id, model, created_at)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?))",
        admission.ID, scope.TenantID, scope.UserID, selectionId, admission.SegmentID, instance.ID, admission.Model,
        now));
}

} // namespace

Result<localAIRuntimeAdmission> localAIRuntimeStore::Admit(
    Scope scope, AdmissionRequest request, Instance const& instance)
{
    if (!isReadyOnDesktop(instance))
        return fail("AI runtime provider is not ready on this desktop");
    return admitSession(scope, std::move(request), instance);
}

// Accepts one cloud instance besides those on the desktop. Desktop instances take the way through
// Admit() and so get its readiness check.
Result<localAIRuntimeAdmission> localAIRuntimeStore::admitLifecycleAudit(
    Scope scope, AdmissionRequest request, Instance const& instance)
{
    if (instance.Location == "desktop")
        return Admit(scope, std::move(request), instance);
    if (instance.ID != "cloud-desktop" || instance.Location != "cloud" || !instance.Health.ready())
        return fail("AI runtime provider is not ready for lifecycle auditing");
    return admitSession(scope, std::move(request), instance);
}

// Doesn't check readiness, which is left to its callers. An unknown ClientRequestID creates a
// session; a known one is either matched against the current segment or, with a selection id,
// passed on to TransitionSegment().
Result<localAIRuntimeAdmission> localAIRuntimeStore::admitSession(
    Scope scope, AdmissionRequest request, Instance const& instance)
{
    TRY(normalize(request, scope, instance));
    bool selectsSegment = false;
    auto admission = TRY(transact(db_, [&](sqlite::Connection& connection) -> Result<localAIRuntimeAdmission> {
        SessionWriter const writer { connection, scope, instance, now() };
        auto const stored = writer.loadAdmissionTx("client_request_id", request.ClientRequestID);
        // Only "not found" may lead to a new session. Any other error is returned, since a failed
        // read doesn't show that the session is absent.
        if (!stored)
            return stored.error().is(errLocalRuntimeNotFound) ? writer.create(request) : fail(stored.error());
        selectsSegment = !request.TransitionClientRequestID.empty();
        // With a selection, a different provider or model is no mismatch, so admitAgain() is
        // skipped and only the session's id is used from this result.
        return selectsSegment ? stored->admission : writer.admitAgain(stored->admission, request.Model);
    }));
    if (!selectsSegment)
        return admission;
    // Called after the transaction above has ended, because it opens its own. select() loads the
    // session again there, so changes made in between are seen.
    return TransitionSegment(
        scope, admission.ID, { request.TransitionClientRequestID, instance.ID, request.Model }, instance);
}

// Malformed ids and unavailable models give the "invalid" kind, while states that may change, such
// as a provider that isn't ready, give the "conflict" kind.
Result<localAIRuntimeAdmission> localAIRuntimeStore::TransitionSegment(
    Scope scope, std::string_view sessionId, TransitionRequest request, Instance const& instance)
{
    sessionId = text::trim(sessionId);
    trimAll(request.ClientRequestID, request.ProviderInstanceID, request.Model);
    auto const fits = [](std::string_view id, std::size_t maxSize) { return !id.empty() && id.size() <= maxSize; };
    if (!scope.valid() || !fits(sessionId, maxIdSize) || !fits(request.ClientRequestID, maxIdSize)
        || !fits(request.ProviderInstanceID, maxInstanceIdSize) || request.ProviderInstanceID != instance.ID)
        return refuse(errLocalRuntimeSegmentTransitionInvalid, "identity is invalid");
    if (!isReadyOnDesktop(instance))
        return conflict("provider is not ready on this desktop");
    if (!offersModel(instance, request.Model))
        return refuse(errLocalRuntimeSegmentTransitionInvalid, "model is unavailable");

    // Must precede the transaction, in which checkIdle() refuses the selection while a turn still
    // counts as active.
    closeRemainingTurns();
    return transact(db_, [&](sqlite::Connection& connection) {
        return SessionWriter { connection, scope, instance, now() }.select(sessionId, request);
    });
}

Result<StoredSession> localAIRuntimeStore::LoadSession(Scope scope, std::string_view sessionId) const
{
    return readSession(readRows(db_, selectSessionBy("id"), sessionId, scope.TenantID, scope.UserID));
}

Result<StoredSession> localAIRuntimeStore::LoadNewestSession(Scope scope, std::string_view conversationId) const
{
    // The rowid decides between sessions created at the same recorded time, in favour of the one
    // with the higher rowid.
    auto const row = TRY(firstRow(readRows(db_, R"(
        SELECT id FROM ai_runtime_sessions WHERE tenant_id = ? AND owner_user_id = ? AND logical_conversation_id = ?
        ORDER BY created_at DESC, rowid DESC LIMIT 1)",
        scope.TenantID, scope.UserID, conversationId)));
    return LoadSession(scope, row.text(0));
}

// Unlike onInstance(), this keeps the stored provider and runner and adds just the two values that
// have no column. Only the instance's id is compared.
Result<StoredSession> localAIRuntimeStore::LoadAdmission(
    Scope scope, std::string_view sessionId, Instance const& instance) const
{
    auto session = TRY(LoadSession(scope, text::trim(sessionId)));
    if (session.segment.ProviderInstanceID != instance.ID)
        return fail("AI runtime provider binding changed");
    session.admission.Location = instance.Location;
    session.admission.ProviderCapabilities = instance.Capabilities;
    return session;
}

// Oldest first, so the last element is the current segment. An unknown session, or one of another
// account, gives an empty list and not an error.
Result<std::vector<localAIRuntimeSegment>> localAIRuntimeStore::ListSegments(
    Scope scope, std::string_view sessionId) const
{
    auto const sql = fmt::format("SELECT {} FROM ai_runtime_segments g "
                                 "WHERE session_id = ? AND tenant_id = ? AND owner_user_id = ? ORDER BY sequence",
        segmentColumns);
    auto rows = TRY(readRows(db_, sql, sessionId, scope.TenantID, scope.UserID));
    std::vector<localAIRuntimeSegment> segments;
    while (TRY(rows.next()))
        segments.push_back(readSegment(rows));
    return segments;
}

} // namespace zelvik::runtime
