/*
 * Drives completeLifecycle against a FakeAdapter whose script plays the provider, and checks the
 * answer or the failure together with what the ledger's tables hold afterwards. A test sets up the
 * script, the request or the adapter's instance, calls complete() and compares one string that
 * carries both failure code and error text. The fixture's request and result are shared by the
 * calls within a test, so a changed request stays changed until the test puts it back. Scripts run
 * while the completion is in progress, which lets them look at the database or the workspace in
 * mid-turn.
 */
#include "completions/completion.h"

#include "base/text.h"
#include "completions/test_completions.h"

#include <atomic>

namespace zelvik::completions {
namespace {

using namespace airuntimeprotocol;
using namespace std::chrono_literals;
using ::testing::Contains;
using ::testing::ElementsAre;
using testing::errorText;
using testing::FakeAdapter;
using ::testing::IsEmpty;
using Turn = FakeAdapter::Turn;

struct CompletionTest : testing::TestCompletions {
    // "<failure code>: <error>", with the error's lines joined by " | "; or the answer.
    std::string complete(Context const& context = Context::background())
    {
        // Clears what the previous call left, since the tests call this repeatedly and
        // completeLifecycle fills the result through a reference.
        result = {};
        auto const completed = completeLifecycle(context, config.snapshot(), runtime, request, result);
        if (completed)
            return result.Content;
        // A failure without a code gives an empty prefix, which is why some expected strings below
        // begin with ": ".
        auto const code = result.Failure ? result.Failure->Code : "";
        return code + ": " + text::replaceAll(errorText(completed), "\n", " | ");
    }

    std::string complete(FakeAdapter::Script script)
    {
        // The script stays set, so a later complete() without a script plays it again.
        provider.setScript(std::move(script));
        return complete();
    }

    // One status per turn, oldest first, so the number of elements also tells how many turns were
    // begun.
    Lines turns() const { return column("SELECT status FROM ai_runtime_turns ORDER BY created_at"); }

    FakeAdapter& provider = addProvider();
    // The blanks and the capital are deliberate input: the first test expects the role as "review"
    // and the instructions trimmed, but the input passed on unchanged. The wide permissions are
    // there to show that a review does not get them.
    lifecycleCompletionRequest request { .Role = " Review ",
        .ProviderInstanceID = "claude-desktop",
        .WorkingDirectory = project,
        .PermissionPosture = "auto",
        .WorkspaceAccess = "workspace-write",
        .Instructions = " Review it. ",
        .Input = " The change " };
    runs::lifecycleCompletionResult result;
};

TEST_F(CompletionTest, IsAuditedBeforeTheProviderIsCalled)
{
    Lines stored;
    EXPECT_EQ(complete([&](Turn& turn) {
        // Runs inside the script, so it sees the row as it is while the provider works. Querying
        // after complete() would show the final state and prove nothing about the order.
        stored = column("SELECT status || ' ' || effect_state || ' ' || (execution_request IS NOT NULL) "
                        "FROM ai_runtime_turns WHERE request_id = ?",
            turn.request.RequestID);
        // The last assistant message is the answer: "Last" replaces "First", and "Asked" does not
        // count because its role is user.
        turn.answer("First");
        turn.emit(EventKind::messageCompleted, { .Text = "Last", .Role = "assistant" });
        turn.emit(EventKind::messageCompleted, { .Text = "Asked", .Role = "user" });
        turn.emit(EventKind::usageUpdated, { .Usage = UsageEvent { .InputTokens = 5 } });
    }),
        "Last");
    // The final 1 is SQLite's true for IS NOT NULL: the request itself was already stored.
    EXPECT_THAT(stored, ElementsAre("running started 1"));

    auto const sent = provider.requests().at(0);
    EXPECT_TRUE(sent.RequestID.starts_with("lifecycle:review:")) << sent.RequestID;
    EXPECT_EQ(sent.PermissionPosture + " " + sent.WorkspaceAccess, "ask read-only") << "whatever the request says";
    EXPECT_EQ(sent.Instructions + "|" + sent.Input, "Review it.| The change ");
    // Stop is called even after a turn that went well.
    EXPECT_THAT(provider.calls(), ElementsAre("Start", "Stop"));

    EXPECT_EQ(result.Usage.value().InputTokens, 5);
    EXPECT_EQ(result.Provenance.AdapterVersion, "1.0.0");
    // Three of the seven events are emitted by hand above. The ledger's range 1-7 below has to
    // agree with this count.
    EXPECT_EQ(result.EventCount, 7);
    EXPECT_THAT(turns(), ElementsAre("completed"));
    EXPECT_EQ(column("SELECT surface FROM ai_runtime_sessions"), Lines { "lifecycle:review" });
    EXPECT_EQ(
        column("SELECT first_event_sequence || '-' || last_event_sequence FROM ai_runtime_turns"), Lines { "1-7" });
    EXPECT_EQ(ledger->NativeSessionRef({ scope, result.AuditSessionID, result.AuditSegmentID }).value(), "native-1");
}

TEST_F(CompletionTest, FailsUnlessTheProviderGivesOneCompleteAnswer)
{
    // The blanks and the capital must not matter: the case that uses this alone fails for want of
    // output, so the status was recognised as completed.
    auto const completed = [](Turn& turn) { turn.emit(EventKind::statusChanged, { .Status = " Completed " }); };
    struct Case {
        FakeAdapter::Script script;
        char const* expected;
    };
    // The cases without a code end without a reason from the provider or the event checks. In the
    // quota case the error event comes before the failed status, and its code and message must
    // survive that status.
    Case const cases[] = {
        { [](Turn&) {}, ": lifecycle runtime returned an empty event stream" },
        { [](Turn& turn) { turn.emit(EventKind::messageCompleted, { .Text = "Half", .Role = "assistant" }); },
            ": lifecycle runtime ended without a completed terminal status" },
        { completed, ": lifecycle runtime completed without output" },
        { [](Turn& turn) {
             turn.emit(EventKind::error, { .Message = "No credit", .Code = "quota" });
             turn.emit(EventKind::statusChanged, { .Status = "failed" });
         },
            "quota: No credit" },
        { [](Turn& turn) { turn.emit(EventKind::statusChanged, { .Status = "Cancelled" }); },
            "cancelled: lifecycle runtime cancelled" },
        { [&](Turn& turn) {
             completed(turn);
             // Makes the second event repeat the first one's number. An equal number is refused
             // just as a lower one would be.
             --turn.sequence;
             completed(turn);
         },
            "invalid_event: lifecycle runtime event sequence is not strictly increasing" },
        { [&](Turn& turn) {
             // Changes the turn's copy of the request, so the event that follows carries a segment
             // that differs from the one sent.
             turn.request.SegmentID = "another";
             completed(turn);
         },
            "invalid_event: lifecycle runtime event identity does not match its request" },
        { [](Turn& turn) { turn.emit("rubbish", {}); },
            "invalid_event: invalid lifecycle runtime event: event kind is not supported" },
        { [](Turn& turn) {
             turn.emit(EventKind::questionRequested, { .Question = QuestionEvent { "q", "Which?" } });
         },
            "interaction_required: lifecycle runtime requested interactive input" },
    };
    for (auto const& [script, expected] : cases) {
        EXPECT_EQ(complete(script), expected);
        // Even a stream without events must close its turn in the ledger, not leave it running.
        EXPECT_EQ(turnStatus(result.RequestID), "failed") << expected;
    }
}

TEST_F(CompletionTest, StopsAProviderThatAsksAndLetsItEnd)
{
    // Atomic because the script may run on a different thread from the test's.
    std::atomic<bool> ended = false;
    EXPECT_EQ(complete([&](Turn& turn) {
        // The file exists for part of the turn and is gone before the script returns. If the
        // workspace were compared before the provider had ended, this would count as a mutation.
        testing::GitSandbox::write(project / "context.json", "{}"); // as tools do for their turn
        turn.emit(EventKind::approvalRequested, { .Approval = ApprovalEvent { "a", "shell" } });
        // The completion has to go on draining events after it has failed. Otherwise the provider
        // would block on a full queue and not get as far as reading its Stop.
        for (int i = 0; i < 100; ++i) // more than its queue holds
            turn.emit(EventKind::messageDelta, { .Text = "…", .Role = "assistant" });
        EXPECT_EQ(turn.nextControl().value(), "Stop");
        std::filesystem::remove(project / "context.json");
        ended = true;
    }),
        "interaction_required: lifecycle runtime requested interactive input");
    // Shows that complete() returned after the script had run to its end, not just after Stop was
    // sent.
    EXPECT_TRUE(ended);
    EXPECT_FALSE(result.WorkspaceMutationDetected);
    // The hundred deltas after the approval request are drained but not recorded.
    EXPECT_THAT(column("SELECT kind FROM ai_runtime_events"), ElementsAre("approval.requested"));
}

TEST_F(CompletionTest, FailsIfAReadOnlyProviderChangesTheWorkspace)
{
    auto const write = [&](Turn& turn) {
        testing::GitSandbox::write(project / "new.txt", "new");
        turn.answer("Fine");
    };
    // The provider did give a complete answer, "Fine", but the changed workspace outweighs it.
    EXPECT_EQ(complete(write), "workspace_mutation: read-only lifecycle runtime changed the workspace");
    EXPECT_TRUE(result.WorkspaceMutationDetected);
    EXPECT_THAT(turns(), ElementsAre("failed"));

    // Without this the second run would write the same content to a file that is already there,
    // which changes nothing.
    std::filesystem::remove(project / "new.txt");
    // For this role the posture and access of the request are applied as they stand, so the same
    // write is accepted.
    request.Role = "build";
    EXPECT_EQ(complete(write), "Fine");
    EXPECT_EQ(result.AppliedPermissionPosture + " " + result.AppliedWorkspaceAccess, "auto workspace-write");
}

TEST_F(CompletionTest, EndsWithItsTimeLimitAndWithItsCaller)
{
    Cancellation caller(Context::background());
    // Serves both halves of the test: with a time limit it waits for that to expire, without one
    // it cancels the caller itself. The sleep of an hour ends early because the turn's context
    // ends.
    auto const wait = [&](Turn& turn) {
        turn.emit(EventKind::statusChanged, { .Status = "running" });
        if (!request.EffectiveLimits.TimeLimitSeconds)
            caller.cancel();
        (void)turn.context.sleep(1h);
        // The provider reports a cancellation in both halves. In the first, the reason must still
        // be time_limit.
        turn.emit(EventKind::statusChanged, { .Status = "cancelled" });
    };
    request.EffectiveLimits.TimeLimitSeconds = 1;
    EXPECT_EQ(complete(wait), "time_limit: lifecycle runtime exceeded its effective time limit");
    request.EffectiveLimits = {};
    // Plays the same script again, now under the context that the script cancels.
    EXPECT_EQ(complete(caller.context()), "cancelled: context canceled");
    EXPECT_THAT(turns(), ElementsAre("failed", "failed"));
}

TEST_F(CompletionTest, ReportsFailuresOfTheCleanUpToo)
{
    // Stays in force for both calls below.
    provider.setFailure("Stop", Error("stuck"));
    // The default script answers properly, so the failed Stop alone turns the completion into a
    // failure.
    EXPECT_EQ(complete(), "cleanup: stop lifecycle runtime: stuck");
    EXPECT_THAT(turns(), ElementsAre("failed"));
    // Three things go wrong in turn: the provider's error, Stop, and the workspace check. The
    // error text keeps them in that order, while the code is that of the last, as each new reason
    // replaces the one before.
    EXPECT_EQ(complete([&](Turn& turn) {
        testing::GitSandbox::write(project / "new.txt", "new");
        turn.emit(EventKind::error, { .Message = "Broken", .Code = "broken" });
    }),
        "workspace_mutation: Broken | stop lifecycle runtime: stuck | read-only lifecycle runtime changed the "
        "workspace");
}

TEST_F(CompletionTest, ChecksStructuredAnswers)
{
    // The surrounding blanks are trimmed before the schema reaches the provider.
    request.JSONSchema = R"( {"type":"object","required":["done"]} )";
    auto const answer = [](std::string text) { return [=](Turn& turn) { turn.answer(text); }; };
    EXPECT_EQ(complete(answer(R"({"done":1})")), R"({"done":1})");
    EXPECT_TRUE(result.StructuredApplied);
    EXPECT_EQ(provider.requests().back().Response.JSONSchema.text, text::trim(request.JSONSchema));
    // JSON with prose in front is refused; the object is not picked out of the text.
    EXPECT_EQ(complete(answer("Sure: {}")), "invalid_structured_output: lifecycle runtime returned invalid JSON");

    auto plain = instance;
    plain.ID = "claude-desktop";
    // Without this capability the schema travels in the instructions instead of the response
    // format. The answer is still checked against it: "{}" is valid JSON but lacks "done".
    plain.Capabilities.StructuredOutput = false;
    provider.setInstance(plain);
    EXPECT_EQ(complete(answer("{}")),
        "invalid_structured_output: lifecycle runtime output does not match its JSON Schema: $.done is required");
    // Tells whether the provider was given the schema as a response format, not whether the answer
    // was checked.
    EXPECT_FALSE(result.StructuredApplied);
    EXPECT_EQ(provider.requests().back().Instructions,
        "Review it.\n\nReturn only valid JSON matching this JSON Schema. Do not use Markdown fences or add prose:\n"
        R"({"type":"object","required":["done"]})");

    // A keyword the checker does not know is an error of its own, as ignoring it would let answers
    // pass that break the schema.
    request.JSONSchema = R"({"type":"object","minLength":1})";
    EXPECT_EQ(complete(), R"(: lifecycle response contract: schema keyword "minLength" is unsupported)");
}

TEST_F(CompletionTest, RefusesWhatItCannotGuaranteeWithoutCallingTheProvider)
{
    struct Case {
        std::function<void(lifecycleCompletionRequest&)> change;
        char const* expected;
    };
    // A tenant without a user is half an identity and is refused. A time limit of 0 differs from
    // an absent one: absent means no limit, 0 is an error. The last input has 300 << 10 = 307,200
    // characters.
    Case const cases[] = {
        { [](auto& r) { r.TenantID = 5; }, ": lifecycle completion task identity is incomplete" },
        { [](auto& r) { r.Input = " "; }, ": lifecycle completion request is incomplete" },
        { [](auto& r) { r.ProviderInstanceID = "none"; },
            ": resolve lifecycle runtime adapter: local AI runtime resource not found" },
        { [](auto& r) { r.EffectiveLimits.TimeLimitSeconds = 0; },
            "unsupported_limit: effective lifecycle time limit must be positive" },
        { [](auto& r) { r.EffectiveLimits = { .TokenLimit = 1'000'000'000, .TimeLimitSeconds = 60 }; },
            "unsupported_limit: selected lifecycle runtime cannot guarantee the effective token limit" },
        { [](auto& r) { r.EffectiveLimits.CostLimitMicros = 1'000'000'000; },
            "unsupported_limit: selected lifecycle runtime cannot guarantee the effective cost limit" },
        { [](auto& r) { r.WorkingDirectory = "/none"; },
            ": fingerprint read-only lifecycle workspace: /none: No such file or directory" },
        { [](auto& r) { r.ServiceTier = "fast"; },
            ": validate lifecycle runtime request: provider does not support execution service tier controls" },
        { [](auto& r) { r.ModelID = "model-b"; },
            "audit_persistence: admit lifecycle audit session: AI runtime model is unavailable" },
        { [](auto& r) { r.Input.assign(300 << 10, 'x'); },
            "audit_persistence: bind lifecycle audit request: local AI runtime execution request is invalid" },
    };
    for (auto const& [change, expected] : cases) {
        // Restored after the call, so that a case changes just one thing and does not inherit the
        // previous change.
        auto const usual = request;
        change(request);
        EXPECT_EQ(complete(), expected);
        request = usual;
    }
    // Not even Stop, as nothing was started.
    EXPECT_THAT(provider.calls(), IsEmpty());
    // The unavailable model fails when the session is admitted, before there is a turn. The
    // oversized input fails when the request is bound, and by then the turn exists and must be
    // closed as failed.
    EXPECT_THAT(turns(), ElementsAre("failed")) << "only the last one had begun";

    auto busy = instance;
    busy.ID = "claude-desktop";
    busy.Health.State = "updating";
    provider.setInstance(busy);
    EXPECT_EQ(complete(), ": lifecycle runtime adapter is not ready");
}

TEST_F(CompletionTest, RunsOnAnInstanceWithoutAModelList)
{
    auto plain = instance;
    plain.ID = "claude-desktop";
    // With a model list, "model-b" is refused in the test above. An empty list cannot rule a model
    // out, so the same request passes.
    plain.Models.clear();
    provider.setInstance(plain);
    request.ModelID = "model-b";
    EXPECT_EQ(complete(), "Hello");
}

TEST_F(CompletionTest, HandsADelegatedTaskToTheCloudsExecutor)
{
    auto hosted = instance;
    hosted.ID = "cloud-desktop";
    hosted.Location = "cloud";
    hosted.Capabilities = { .TextOutput = true };
    // Not ready by itself, so the first call is refused. With a delegation and a cloud executor
    // the same state no longer matters.
    hosted.Health.State = "authentication-required";
    hosted.Models.clear();
    // Shared with the registry and kept here, so that the test can read the requests afterwards.
    auto const cloudProvider = std::make_shared<FakeAdapter>(hosted);
    // A provider without a native session of its own must still be able to complete.
    cloudProvider->setNativeSessionRef("");
    cloudProvider->setScript([](Turn& turn) {
        // The adapter reports who really answered by writing into the request's execution record.
        // The result's provenance takes the provider from there.
        turn.request.LifecycleExecution.value().ActualProvenance->Provider = "Acme";
        turn.answer("Fine");
    });
    runtime.registry.Register("cloud-desktop", cloudProvider);

    request.ProviderInstanceID = "cloud-desktop";
    request.ModelID = "big";
    EXPECT_EQ(complete(), ": lifecycle runtime adapter is not ready");
    request.CloudDelegation = { "http://task/lifecycle-profile", "token" };
    // The trailing blank must not count as a different model from "big", and the trimmed name is
    // what the adapter receives.
    request.CloudExecutor = { .ProviderInstanceID = 3, .Location = "cloud", .Model = "big " };
    EXPECT_EQ(complete(), "Fine");
    EXPECT_EQ(result.Provenance.Provider, "Acme");
    auto const execution = cloudProvider->requests().at(0).LifecycleExecution.value();
    EXPECT_EQ(execution.ProviderInstanceID, 3);
    EXPECT_EQ(execution.Model, "big");
}

} // namespace
} // namespace zelvik::completions
