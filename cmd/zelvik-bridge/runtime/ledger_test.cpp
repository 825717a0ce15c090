/*
 * Runs the ledger against a SQLite database and checks what it returns as well as what it stores.
 * The fixture admits one session before each test, and the helpers add events, approvals and
 * segment selections to that session. Turns are left at a chosen step with strandTurn, so that
 * recovery and claiming can then be run on them as after a restart. Raw SQL is used to put rows
 * into states that the calls under test would not produce and to read columns that no call
 * returns.
 */
#include "runtime/recovery_statements.h"
#include "runtime/test_runtime.h"

#include <future>
#include <set>
#include <thread>

namespace zelvik::runtime {
namespace {

using namespace airuntimeprotocol;
using ::testing::ElementsAre;
using ::testing::EndsWith;
using testing::errorText;
using ::testing::HasSubstr;
using ::testing::SizeIs;

// A scope for which the fixture admits nothing. Lookups with it must end as if the rows did not
// exist, until a test admits a session for it.
constexpr localAIRuntimeScope anotherUser { 1, 2 };

// True only for this one error. A success or a different failure gives false, so a test cannot
// pass because a call failed for an unrelated reason.
template <class T>
bool notFound(Result<T> const& result)
{
    return !result && result.error().is(errLocalRuntimeNotFound);
}

// The session is admitted while the fixture is constructed, so each test body starts with one
// stored session and its first segment. The helpers keep using that first segment even after a
// selection has made another one current.
class Ledger : public testing::TestRuntime {
protected:
    // Events with the same ID count as one delivery that is repeated, so a test that wants several
    // events must pass different IDs.
    Result<EventEnvelope> append(
        std::string id, std::string kind = EventKind::messageDelta, EventData data = { .Text = "x" })
    {
        return ledger->AppendEvent(
            key(session), { .EventID = std::move(id), .Kind = std::move(kind), .Data = std::move(data) });
    }

    // The request's own key is "1" whatever the event ID is. The same event ID again is therefore
    // a repeated delivery of the same question, not a second request.
    void askApproval(std::string eventId)
    {
        append(std::move(eventId), EventKind::approvalRequested, { .Approval = ApprovalEvent { "1", "shell" } })
            .value();
    }

    // Answers the request that askApproval() stores, so that must have been called first.
    Result<ResolvedRequest> approve()
    {
        return ledger->ResolveRequest(scope, { session.ID, "approval", "1" }, { "allow" });
    }

    // The selection ID makes the call repeatable. The default model is one the sample instance
    // offers, while "model-b" is refused.
    Result<localAIRuntimeAdmission> select(std::string selectionId, std::string model = "model-a")
    {
        return ledger->TransitionSegment(
            scope, session.ID, { std::move(selectionId), instance.ID, std::move(model) }, instance);
    }

    localAIRuntimeAdmission const session = admit();
};

// ---- The key

TEST_F(Ledger, BridgesThatStartTogetherGetTheSamePrivateKey)
{
    auto const folder = home / "new";
    // launch::async forces a thread for each start. With the default policy the calls could be
    // deferred until get() and run one after another, without any race for the file.
    std::vector<std::future<std::string>> starts;
    for (int i = 0; i < 8; ++i)
        starts.push_back(std::async(std::launch::async, [&] { return loadOrCreateLocalAIRuntimeKey(folder).value(); }));
    // Equal keys collapse in the set. One element that equals the file's content shows that all
    // eight agree and that they return the key that was stored, not one that lost the race.
    std::set<std::string> keys;
    for (auto& start : starts)
        keys.insert(start.get());
    auto const path = folder / "ai-runtime.key";
    EXPECT_THAT(keys, ElementsAre(readFile(path).value()));
    using std::filesystem::perms;
    EXPECT_EQ(std::filesystem::status(path).permissions(), perms::owner_read | perms::owner_write);

    // A key file of the wrong length is an error and is not replaced by a new key.
    ASSERT_TRUE(replaceFile(path, std::string(31, 'k'), Access::Private));
    EXPECT_EQ(errorText(loadOrCreateLocalAIRuntimeKey(folder)), "local AI runtime key has an invalid length");
}

TEST_F(Ledger, ASealedReferenceOpensOnlyInItsOwnRow)
{
    // Another client request gives another session and segment, so its references are sealed with
    // a different binding.
    auto const other = admit(admissionRequest("other"));
    EXPECT_TRUE(notFound(ledger->NativeSessionRef(key(session))));
    ASSERT_TRUE(ledger->SetNativeSessionRef(key(session), " thread-7"));
    // A blank reference succeeds without writing, so the stored one survives. Its leading blank is
    // kept too.
    ASSERT_TRUE(ledger->SetNativeSessionRef(key(session), " "));
    EXPECT_EQ(ledger->NativeSessionRef(key(session)).value(), " thread-7");
    EXPECT_TRUE(admit().SegmentResumable);
    // Searches the stored bytes for the plain text. The cast makes instr() compare blob with blob,
    // and no row may match.
    EXPECT_THAT(column("SELECT id FROM ai_runtime_segments WHERE instr(native_session_ref, CAST('thread' AS BLOB))"),
        ElementsAre());

    // max() skips the NULL of the other segment, so both rows now hold the blob sealed for the
    // first session. Opening it with the second session's binding must fail.
    execute("UPDATE ai_runtime_segments SET native_session_ref = (SELECT max(native_session_ref) FROM "
            "ai_runtime_segments)");
    EXPECT_EQ(
        errorText(ledger->NativeSessionRef(key(other))), "local AI runtime native session reference is unavailable");
    // Here the blob itself is malformed. That is reported as corrupt, which keeps it apart from a
    // well-formed blob that was sealed for another row.
    execute("UPDATE ai_runtime_segments SET native_session_ref = zeroblob(12)");
    EXPECT_EQ(errorText(ledger->NativeSessionRef(key(other))), "local AI runtime native session reference is corrupt");
}

// ---- Sessions and segments

TEST_F(Ledger, ARepeatedAdmissionReturnsTheStoredSession)
{
    // The blanks around the client's request ID do not count: the later admission with "padded"
    // must find this session.
    auto request = admissionRequest(" padded ");
    request.Feature = " chat ";
    auto const first = admit(request);
    EXPECT_EQ(first.Feature, " chat ");
    EXPECT_EQ(first.PermissionPosture, "ask");
    EXPECT_TRUE(first.LogicalConversationID.starts_with("conversation:"));

    execute("UPDATE ai_runtime_sessions SET resource_type = NULL, resource_ref = NULL"); // as after the migration
    // The instance keeps its ID and only its provider name changes. The next admission stores the
    // new name and reports it once, and the one after that finds nothing left to heal.
    instance.Provider = "renamed";
    auto const again = admit(admissionRequest("padded"));
    EXPECT_EQ(std::tie(again.ID, again.SegmentID, again.LogicalConversationID),
        std::tie(first.ID, first.SegmentID, first.LogicalConversationID));
    EXPECT_EQ(again.Feature, "chat");
    EXPECT_TRUE(again.ProviderIdentityHealed);
    EXPECT_FALSE(admit(request).ProviderIdentityHealed);

    // Another model than the active segment's is refused unless the request carries a transition
    // ID. The error names the active segment, so that the caller can tell what it would be
    // leaving.
    request.Model = "";
    auto const mismatch = ledger->Admit(scope, request, instance).error();
    EXPECT_TRUE(mismatch.is(errLocalRuntimeAdmissionSegmentMismatch));
    EXPECT_EQ(mismatch.detail<localRuntimeSegmentMismatchError>()->ActiveSegmentID, first.SegmentID);
    request.TransitionClientRequestID = "switch";
    auto const switched = admit(request);
    EXPECT_EQ(switched.ID, first.ID);
    EXPECT_NE(switched.SegmentID, first.SegmentID);
    // Repeating the admission with the same transition ID returns the segment it created and does
    // not switch again.
    EXPECT_EQ(admit(request).SegmentID, switched.SegmentID);
}

TEST_F(Ledger, RefusesAnInvalidAdmissionWithoutWritingAnything)
{
    using Request = localAIRuntimeAdmissionRequest;
    // Each case spoils one field, chosen by a pointer to member, of a request that is otherwise
    // accepted. The expected error thus comes from that field alone.
    struct {
        std::string Request::*field;
        std::string value;
        std::string error;
    } const cases[] = {
        { &Request::Surface, " ", "AI runtime admission identity is incomplete" },
        { &Request::TransitionClientRequestID, std::string(129, 'x'), "AI runtime transition identity is invalid" },
        { &Request::ResourceType, "site", "AI runtime resource context is invalid" },
        { &Request::PermissionPosture, "AUTO", "AI runtime permission posture is invalid" },
        { &Request::Model, "model-b", "AI runtime model is unavailable" },
    };
    for (auto const& [field, value, error] : cases) {
        auto request = admissionRequest("new");
        request.*field = value;
        EXPECT_EQ(errorText(ledger->Admit(scope, request, instance)), error);
    }
    // The two ways of admission accept different instances. This one is refused for lifecycle
    // auditing, and after its ID becomes "cloud-desktop" it is refused by Admit() but accepted for
    // auditing.
    instance.Location = "cloud";
    EXPECT_EQ(errorText(ledger->admitLifecycleAudit(scope, admissionRequest("new"), instance)),
        "AI runtime provider is not ready for lifecycle auditing");
    instance.ID = "cloud-desktop";
    EXPECT_EQ(errorText(ledger->Admit(scope, admissionRequest("new"), instance)),
        "AI runtime provider is not ready on this desktop");
    // Must come before the last call, which succeeds and adds a session of its own.
    EXPECT_THAT(column("SELECT id FROM ai_runtime_sessions"), ElementsAre(session.ID));
    EXPECT_TRUE(ledger->admitLifecycleAudit(scope, admissionRequest("new"), instance));
}

TEST_F(Ledger, ASelectionIsRepeatableOnlyWhileItIsTheCurrentOne)
{
    auto const second = select("a").value();
    EXPECT_NE(second.SegmentID, session.SegmentID);
    EXPECT_EQ(select("a").value().SegmentID, second.SegmentID);
    // The same ID with another target is not a repetition and is refused, so one ID cannot stand
    // for two different selections.
    EXPECT_THAT(errorText(select("a", "")), EndsWith(": request target differs from its original target"));
    // The refused selection does not use up its ID: "b" works in the next step with a model that
    // is available.
    EXPECT_TRUE(select("b", "model-b").error().is(errLocalRuntimeSegmentTransitionInvalid));
    auto const third = select("b").value();
    // A late retry of "a" must not switch back from the newer selection "b".
    EXPECT_THAT(errorText(select("a")), EndsWith(": request was superseded by a later selection"));

    EXPECT_EQ(ledger->LoadAdmission(scope, session.ID, instance).value().segment.ID, third.SegmentID);
    EXPECT_EQ(errorText(ledger->LoadAdmission(scope, session.ID, testing::sampleProviderInstance("other"))),
        "AI runtime provider binding changed");
}

TEST_F(Ledger, TurnsAndRequestsBlockASelectionUntilTheLastTurnHasEnded)
{
    // No turn has begun yet, so the pending approval alone blocks the selection.
    askApproval("e1");
    EXPECT_THAT(errorText(select("a")), EndsWith(": an interaction is pending"));
    strandTurn(session, "one", Step::Begun);
    strandTurn(session, "two", Step::Begun);
    ASSERT_TRUE(ledger->CompleteTurn(key(session, "one"), "failed"));
    // The approval is still pending here, but the active turn is what gets reported. Ending "one"
    // resolves no request because "two" is still running.
    EXPECT_THAT(errorText(select("a")), EndsWith(": a turn is active"));
    EXPECT_THAT(column("SELECT status FROM ai_runtime_requests"), ElementsAre("pending"));

    // With the last active turn gone, CompleteTurn resolves the session's pending requests in the
    // same transaction.
    ASSERT_TRUE(ledger->CompleteTurn(key(session, "two"), "failed"));
    // An answer that the provider refused because the turn had just ended.
    ASSERT_TRUE(ledger->ReopenRequest(scope, { session.ID, "approval", "1" }));
    EXPECT_TRUE(select("a"));
}

TEST_F(Ledger, ATurnThatCouldNotBeClosedBlocksNothingLater)
{
    // The trigger makes updates of turns fail but lets inserts through, so a turn can begin and
    // then cannot be closed.
    execute("CREATE TRIGGER full BEFORE UPDATE ON ai_runtime_turns BEGIN SELECT RAISE(ABORT, 'disk full'); END");
    strandTurn(session, "one", Step::Begun);
    // The failure is not errLocalRuntimeNotFound, so the ledger remembers the turn together with
    // the status "completed".
    EXPECT_THAT(errorText(ledger->CompleteTurn(key(session, "one"), "completed")), HasSubstr("disk full"));
    EXPECT_THAT(errorText(select("a")), EndsWith(": a turn is active"));

    execute("DROP TRIGGER full");
    // The remembered turn is closed before active turns are looked for. The check below shows that
    // it got the status first asked for and was not just ignored.
    EXPECT_TRUE(select("a"));
    EXPECT_EQ(turnStatus("one"), "completed");
}

TEST_F(Ledger, AnotherUsersRowsCountAsMissing)
{
    auto const& [id, segment] = std::tie(session.ID, session.SegmentID);
    // Gives the owner a turn, a reference and a pending approval, so that the calls below fail
    // because of the scope and not because there is nothing to find.
    strandTurn(session, "turn", Step::ReferenceBound);
    askApproval("e1");
    EventEnvelope const event { .EventID = "e1", .Kind = EventKind::messageDelta, .Data = { .Text = "x" } };

    EXPECT_TRUE(notFound(ledger->LoadAdmission(anotherUser, id, instance)));
    EXPECT_TRUE(notFound(ledger->TransitionSegment(anotherUser, id, { "a", instance.ID }, instance)));
    EXPECT_TRUE(notFound(ledger->BeginTurn({ anotherUser, id, segment, "turn" })));
    EXPECT_TRUE(notFound(ledger->CompleteTurn({ anotherUser, id, segment, "turn" }, "failed")));
    EXPECT_TRUE(notFound(ledger->NativeSessionRef({ anotherUser, id, segment })));
    EXPECT_TRUE(notFound(ledger->BindTurnNativeEffectRef({ anotherUser, id, segment, "turn" }, "theirs")));
    EXPECT_TRUE(notFound(ledger->AppendEvent({ anotherUser, id, segment }, event)));
    EXPECT_TRUE(notFound(ledger->ResolveRequest(anotherUser, { id, "approval", "1" }, {})));
    // The lists report foreign rows as an empty result, not as an error.
    EXPECT_TRUE(ledger->ListEvents(anotherUser, id, 0, 0).value().empty());
    EXPECT_TRUE(ledger->ListSegments(anotherUser, id).value().empty());

    // The same client request from another user gives a session of its own.
    auto const theirs = ledger->Admit(anotherUser, admissionRequest(), instance).value();
    EXPECT_NE(theirs.ID, id);
    // The right owner and session are not enough: the segment must belong to that session. The
    // internal append takes no scope, but makes the same check.
    EXPECT_TRUE(notFound(ledger->BeginTurn({ scope, id, theirs.SegmentID, "new" })));
    EXPECT_TRUE(notFound(ledger->AppendInternalEvent({ .sessionId = id, .segmentId = theirs.SegmentID }, event)));
    // Sequence numbers are counted per session, so this one starts at 1 although the other session
    // has events.
    EXPECT_EQ(
        ledger->AppendInternalEvent({ .sessionId = theirs.ID, .segmentId = theirs.SegmentID }, event).value().Sequence,
        1u);
}

// ---- Turns

TEST_F(Ledger, ATurnsStepsWorkOnlyInTheirOrder)
{
    auto const& [id, segment] = std::tie(session.ID, session.SegmentID);
    auto request = testing::sampleExecutionRequest();
    EXPECT_FALSE(ledger->BeginTurn({ scope, id, segment, "turn" }).value().existed);
    // The segment is updated before the turn, and the turn's update finds no row because the
    // effect has not started. The whole transaction must be undone, or the segment would keep a
    // reference that no turn owns.
    EXPECT_TRUE(notFound(ledger->BindTurnNativeEffectRef({ scope, id, segment, "turn" }, "native")));
    EXPECT_TRUE(notFound(ledger->NativeSessionRef({ scope, id, segment }))) << "the segment's change is rolled back";

    EXPECT_TRUE(ledger->MarkTurnEffectStarted({ scope, id, segment, "turn" }));
    // The second call fails, so the change from 'admitted' to 'started' happens once per turn.
    // From then on the execution request is fixed as well.
    EXPECT_TRUE(notFound(ledger->MarkTurnEffectStarted({ scope, id, segment, "turn" })));
    EXPECT_TRUE(notFound(ledger->BindTurnExecutionRequest({ scope, id, segment, "turn" }, request)));
    // The input alone has the 262144 bytes allowed for the whole JSON, so the encoded request is
    // too large. The size is checked before the turn's state, which is why the error is not
    // errLocalRuntimeNotFound.
    request.Input.assign(256 << 10, 'x');
    EXPECT_EQ(errorText(ledger->BindTurnExecutionRequest({ scope, id, segment, "turn" }, request)),
        "local AI runtime execution request is invalid");

    // The events get the numbers 1, 2 and 3. Only the first call sets the value, and the later
    // ones succeed without changing it.
    for (char const* event : { "a", "b", "c" })
        ASSERT_TRUE(ledger->SetTurnFirstEventSequence({ scope, id, segment, "turn" }, append(event).value().Sequence));
    ASSERT_TRUE(ledger->CompleteTurn({ scope, id, segment, "turn" }, "completed"));
    // Beginning the turn again returns the stored range 1 to 3, the end having been taken from the
    // session's counter when the turn was completed.
    auto const [first, last, existed] = ledger->BeginTurn({ scope, id, segment, "turn" }).value();
    EXPECT_EQ(std::tuple(first, last, existed), std::tuple(1u, 3u, true));
}

TEST_F(Ledger, ClassifiesRunningTurnsByTheirLastStep)
{
    // "old" takes the same steps as "attached", but its effect state is overwritten below to match
    // a row from a migrated table.
    for (auto const& [name, step] :
        { std::pair("begun", Step::Begun), { "bound", Step::RequestBound }, { "started", Step::EffectStarted },
            { "attached", Step::ReferenceBound }, { "old", Step::ReferenceBound } }) {
        strandTurn(session, name, step);
        // Gives each turn its own creation time, on which the order of the statuses below depends.
        clock.advance(std::chrono::seconds(1));
    }
    execute("UPDATE ai_runtime_turns SET effect_state = 'legacy_running' WHERE request_id = 'old'");

    EXPECT_EQ(ledger->RecoverRunningTurns().value(), 5u);
    // Without a stored request a turn can only fail. With one it can be continued before its
    // effect has started, or afterwards if there is a reference to attach to. If the effect
    // started and left no reference, or the state is the legacy one, nobody can tell what
    // happened.
    EXPECT_THAT(column("SELECT status FROM ai_runtime_turns ORDER BY created_at"),
        ElementsAre("failed", "recovering", "outcome_unknown", "recovering", "outcome_unknown"));
    // A limit of 0 does not mean none: both recovering turns are returned.
    auto const claimed = ledger->ClaimRecoveringTurns(scope, 0).value();
    ASSERT_EQ(claimed.size(), 2u);
    for (auto const& turn : claimed) {
        EXPECT_EQ(turn.Request.RequestID, turn.key.requestId);
        EXPECT_EQ(turn.NativeRef, turn.key.requestId == "attached" ? "native-0" : "");
    }
    EXPECT_TRUE(ledger->ClaimRecoveringTurns(scope, 0).value().empty());

    // A claimed turn counts as running again, so another restart finds the two and makes them
    // recovering once more. The events below show that this repetition is not recorded a second
    // time.
    EXPECT_EQ(ledger->RecoverRunningTurns().value(), 2u);
    EXPECT_THAT(storedEvents(session),
        ElementsAre("status.changed failed", "status.changed recovering", "status.changed outcome_unknown",
            "status.changed recovering", "status.changed outcome_unknown"));
}

TEST_F(Ledger, DropsTheRequestsOfClosedTurnsAfter30Days)
{
    auto const kept = "SELECT request_id FROM ai_runtime_turns WHERE execution_request IS NOT NULL ORDER BY request_id";
    // CompleteTurn stores the status as given, so the loop can also leave turns that are running
    // or recovering.
    for (char const* status : { "completed", "failed", "interrupted", "outcome_unknown", "recovering", "running" }) {
        strandTurn(session, status, Step::ReferenceBound);
        ASSERT_TRUE(ledger->CompleteTurn(key(session, status), status));
    }
    // Nothing is 30 days old yet, so all six requests stay.
    ASSERT_TRUE(ledger->dropOldRequests(Context::background()));
    EXPECT_THAT(column(kept), SizeIs(6));

    // More than are dropped at once.
    execute(R"(
        WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < 120)
        INSERT INTO ai_runtime_turns (session_id, tenant_id, owner_user_id, request_id, segment_id, status,
            execution_request, created_at, updated_at)
        SELECT session_id, 1, 1, 'old-' || n, segment_id, 'completed', zeroblob(12000), '', ''
        FROM numbers JOIN (SELECT * FROM ai_runtime_turns LIMIT 1))");
    // Makes the first six turns too old. The 120 inserted rows have empty times, which sort before
    // any real one.
    clock.advance(std::chrono::days(31));
    strandTurn(session, "today", Step::ReferenceBound);
    ASSERT_TRUE(ledger->CompleteTurn(key(session, "today"), "completed"));
    ASSERT_TRUE(ledger->dropOldRequests(Context::background()));
    // The age does not matter for unfinished turns, since they can be continued only with their
    // request.
    EXPECT_THAT(column(kept), ElementsAre("recovering", "running", "today"));
    // Only the request column is cleared. The rows remain: 6 + 120 + 1 = 127.
    EXPECT_EQ(column("SELECT count(*) FROM ai_runtime_turns"), Lines { "127" });

    // Returns the description of the plan's first step, which is in the fourth column of SQLite's
    // output. The exact text is compared, so a change that makes a statement scan the table fails
    // here.
    auto const plan = [&](std::string_view query, auto const&... arguments) {
        auto rows = db->read(Context::background(), fmt::format("EXPLAIN QUERY PLAN {}", query), arguments...).value();
        return rows.next().value() ? std::string(rows.text(3)) : "";
    };
    auto const usesTheIndex = "SEARCH t USING INDEX idx_ai_runtime_turns_unfinished (status=?)";
    EXPECT_EQ(plan(recoveryStatements::findRunning), usesTheIndex);
    EXPECT_EQ(plan(recoveryStatements::findRecovering, scope.TenantID, scope.UserID, 25), usesTheIndex);
}

TEST_F(Ledger, ClosesATurnWhoseEndIsStoredInsteadOfContinuingIt)
{
    // The provider's word is on the left and the expected status of the turn on the right.
    // "running" is not an end, so that turn is to be continued.
    for (auto const& [reported, status] :
        { std::pair("Completed", "completed"), { "cancelled", "interrupted" }, { "running", "recovering" } }) {
        strandTurn(session, status, Step::ReferenceBound);
        // The status is part of the event ID because the three turns share a session, where a
        // reused ID would return the earlier event.
        auto const input = append(std::string("input:") + status).value();
        // Marks where the turn's own events begin. The ends stored for the earlier turns must not
        // close this one.
        ASSERT_TRUE(ledger->SetTurnFirstEventSequence(key(session, status), input.Sequence));
        append(std::string("end:") + status, EventKind::statusChanged, { .Status = reported }).value();
        ASSERT_TRUE(ledger->RecoverRunningTurns());
        EXPECT_EQ(turnStatus(status), status);
    }
    // Recovery adds an event only for the third turn. The other two already have their end stored.
    EXPECT_THAT(storedEvents(session),
        ElementsAre("message.delta x", "status.changed Completed", "message.delta x", "status.changed cancelled",
            "message.delta x", "status.changed running", "status.changed recovering"));
}

TEST_F(Ledger, DoesNotContinueAModelCallWhoseCallerIsGone)
{
    // Compared with "attached" above, only the surface differs. A turn with a reference would
    // otherwise be recovering, but here it must fail.
    auto request = admissionRequest("client-2");
    request.Surface = "lifecycle:judge";
    strandTurn(admit(request), "judgement", Step::ReferenceBound);
    ASSERT_TRUE(ledger->RecoverRunningTurns());
    EXPECT_EQ(turnStatus("judgement"), "failed");
}

TEST_F(Ledger, ATurnThatCannotBeUnsealedIsParkedAndTheOthersAreClaimed)
{
    strandTurn(session, "damaged", Step::ReferenceBound);
    strandTurn(session, "whole", Step::ReferenceBound);
    // Random bytes cannot be unsealed. Recovery goes by the turn's state and still marks it
    // recovering, so the damage shows only when the turn is claimed.
    execute("UPDATE ai_runtime_turns SET execution_request = randomblob(99) WHERE request_id = 'damaged'");
    ASSERT_TRUE(ledger->RecoverRunningTurns());

    EXPECT_TRUE(ledger->ClaimRecoveringTurns(anotherUser, 25).value().empty());
    auto const claimed = ledger->ClaimRecoveringTurns(scope, 25).value();
    ASSERT_EQ(claimed.size(), 1u);
    EXPECT_EQ(claimed.at(0).key.requestId, "whole");
    EXPECT_EQ(turnStatus("damaged"), "outcome_unknown");
    // The events 1 and 2 are the two changes to recovering, so the first one after 2 was written
    // by the claim.
    EXPECT_EQ(ledger->ListEvents(scope, session.ID, 2, 0).value().at(0).Data.Code, "adapter_reattach_failed");
}

TEST_F(Ledger, ARequestWithABlankSchemaCanBeReadBack)
{
    strandTurn(session, "turn", Step::Begun);
    auto request = testing::sampleExecutionRequest();
    // Blanks alone are not valid JSON. If they were stored as the schema, the request could not be
    // decoded when it is claimed and at(0) would find no turn.
    request.Response = { "text", { "  " } };
    ASSERT_TRUE(ledger->BindTurnExecutionRequest(key(session, "turn"), request));
    ASSERT_TRUE(ledger->RecoverRunningTurns());
    EXPECT_EQ(ledger->ClaimRecoveringTurns(scope, 1).value().at(0).Request.Response.Format, "text");
}

// ---- Events and requests

TEST_F(Ledger, RefusedAndRepeatedEventsUseNoSequenceNumber)
{
    auto const first = append("a").value();
    EXPECT_EQ(first.LogicalConversationID, session.ID);
    // The ID alone decides: the stored event is returned and the new text is ignored.
    EXPECT_EQ(json::encode(append("a", EventKind::messageDelta, { .Text = "other" }).value()), json::encode(first));
    EXPECT_EQ(errorText(append(" ")), "AI runtime event ID is required");
    EXPECT_EQ(errorText(append("b", "no.such.kind")), "event kind is not supported");
    // The kind is supported, but an approval request without its approval data is refused.
    EXPECT_FALSE(append("b", EventKind::approvalRequested));
    EXPECT_EQ(errorText(append("b", EventKind::messageDelta, { .Text = std::string(256 << 10, 'x') })),
        "AI runtime event payload is invalid");
    // Number 2 shows that none of the refused events took a number, and that the ID "b" was still
    // free.
    EXPECT_EQ(append("b").value().Sequence, 2u);
}

TEST_F(Ledger, KeepsOnlyASafeCodeOfAnError)
{
    // The first code is accepted after trimming. Capitals and a hyphen, 65 characters or no code
    // at all lead to the general one.
    for (auto const& [code, stored] : { std::pair<std::string, std::string>(" quota_exceeded ", "quota_exceeded"),
             { "Rate-Limit", "execution_failed" }, { std::string(65, 'a'), "execution_failed" },
             { "", "execution_failed" } }) {
        auto const event
            = append("e" + code, EventKind::error, { .Text = "secret", .Message = "secret", .Code = code });
        // The text is dropped and the message replaced by a fixed sentence, so nothing the
        // provider wrote reaches the stored event except an accepted code.
        EXPECT_EQ(json::encode(event.value().Data),
            R"({"message":"The AI runtime could not complete this request.","code":")" + stored + "\"}");
    }
    EXPECT_THAT(column("SELECT 1 FROM ai_runtime_events WHERE sanitized_data_json LIKE '%secret%'"), ElementsAre());
}

TEST_F(Ledger, ConcurrentAppendsLeaveNoGapsAndListInPages)
{
    {
        // The threads are joined at the end of this block, so the counts below see all the
        // appends.
        std::vector<std::jthread> writers;
        for (int writer = 0; writer < 4; ++writer) {
            writers.emplace_back([&, writer] {
                // writer / 2 gives 0, 0, 1, 1. The 1040 appends therefore carry 520 different IDs.
                for (int i = 0; i < 260; ++i)
                    EXPECT_TRUE(append(fmt::format("{}-{}", writer / 2, i))); // two writers deliver each event
            });
        }
    }
    // A highest number equal to the count means that no number was skipped for a repeated
    // delivery.
    EXPECT_THAT(column("SELECT count(*) || ' ' || max(sequence) FROM ai_runtime_events"), ElementsAre("520 520"));

    // Limits from 1 to 500 are used as given; the others here fall back to 200.
    for (auto const& [limit, count] : { std::pair(0, 200u), { -5, 200u }, { 501, 200u }, { 500, 500u }, { 1, 1u } })
        EXPECT_EQ(ledger->ListEvents(scope, session.ID, 0, limit).value().size(), count) << limit;
    // The given sequence is excluded, so 519 starts the list at 520.
    EXPECT_EQ(ledger->ListEvents(scope, session.ID, 519, 0).value().at(0).Sequence, 520u);
    // This value does not fit SQLite's signed integers. Converted to -1 it would list everything
    // from the start.
    EXPECT_TRUE(ledger->ListEvents(scope, session.ID, UINT64_MAX, 0).value().empty());
    // Here both ends are included: 3 to 5 gives three events. An end of 0 means open, so 511 to
    // 520 gives ten.
    EXPECT_EQ(ledger->ListTurnEvents(scope, session.ID, 3, 5).value().size(), 3u);
    EXPECT_EQ(ledger->ListTurnEvents(scope, session.ID, 511, 0).value().size(), 10u);
}

TEST_F(Ledger, ARequestIsResolvedOnceUntilItIsReopenedOrAskedAgain)
{
    askApproval("e1");
    // The kind is part of a request's identity, so a question "1" does not find the approval "1".
    EXPECT_TRUE(notFound(ledger->ResolveRequest(scope, { session.ID, "question", "1" }, {})));
    // The oversized answer is refused and leaves the request pending, as the next line shows.
    EXPECT_EQ(errorText(ledger->ResolveRequest(scope, { session.ID, "approval", "1" }, { std::string(16 << 10, 'x') })),
        "AI runtime response is invalid");
    EXPECT_FALSE(approve().value().alreadyResolved);
    EXPECT_TRUE(approve().value().alreadyResolved);
    ASSERT_TRUE(ledger->ReopenRequest(scope, { session.ID, "approval", "1" }));
    EXPECT_FALSE(approve().value().alreadyResolved);
    askApproval("e1");
    EXPECT_TRUE(approve().value().alreadyResolved) << "a repeated delivery is not a new request";

    // The next process of the tool uses the same key, on another segment and for another kind of request.
    auto const next = select("a").value();
    EventEnvelope event {
        .EventID = "e2", .Kind = EventKind::questionRequested, .Data = { .Question = QuestionEvent { "1", "Why?" } }
    };
    ASSERT_TRUE(ledger->AppendEvent(key(next), event));
    // json_array puts the columns into one text and shows NULL as null, so an empty value and a
    // missing one look different.
    constexpr auto row = "SELECT json_array(kind, status, action, prompt, sanitized_response_json) "
                         "FROM ai_runtime_requests WHERE segment_id = ?";
    // The answer given to approval "1" on the first segment must not show up in this row.
    EXPECT_THAT(column(row, next.SegmentID), ElementsAre(R"(["question","pending",null,"Why?",null])"));

    // The event resolves the question without an answer from the user, so the action and response
    // stay null.
    event.EventID = "e3";
    event.Kind = EventKind::questionResolved;
    ASSERT_TRUE(ledger->AppendEvent(key(next), event));
    EXPECT_THAT(column(row, next.SegmentID), ElementsAre(R"(["question","resolved",null,"Why?",null])"));
}

} // namespace
} // namespace zelvik::runtime
