/*
 * Runs one audited model turn for a lifecycle role and judges its answer. Identity, provider,
 * limits, schema and workspace access are settled before the ledger hears of the turn. Then the
 * ledger admits it, the adapter starts it, and its events are stored and applied one at a time
 * until the stream ends. After that the adapter is stopped, a read-only workspace is compared with
 * its earlier fingerprint, and the turn is closed in the ledger. The steps share the result
 * object, which is filled along the way and can hold a failure code beside the returned error.
 */
#include "completions/completion.h"

#include "base/crypto.h"
#include "base/text.h"
#include "completions/completion_events.h"
#include "completions/response_schema.h"
#include "completions/runtime_selection.h"
#include "completions/workspace_fingerprint.h"

#include <algorithm>

namespace zelvik::completions {

using namespace airuntimeprotocol;
using namespace std::chrono_literals;
using runs::lifecycleCompletionResult;

namespace {

// Shared by stopping the provider and draining its stream, and the least time for the second
// fingerprint. If the first took 4 s, the second may take 8 s; if it took 1 s, the second still
// gets 5 s.
constexpr Duration cleanUpTimeout = 5s;
constexpr std::int64_t maxTimeLimitSeconds = 366 * 24 * 3600; // keeps the deadline within the clock's range

std::string trimmed(std::string_view text)
{
    return std::string(text::trim(text));
}

// Adds a later failure to the outcome, on a line of its own.
void addFailure(Result<>& outcome, Error const& error)
{
    if (outcome) {
        outcome = fail(error);
        return;
    }
    auto const& first = outcome.error();
    // Cause and code stay those of the first failure, so a clean-up error can't change how the
    // original one is classified.
    outcome = fail(Error(fmt::format("{}\n{}", first.text(), error.text()), first.cause(), first.code()));
}

// Returns whether the stream has ended before the context.
bool waitForEnd(Context const& context, EventStream& events)
{
    // Drops the events it reads: they are neither counted nor stored. An error other than Closed
    // doesn't prove that the provider is done, so it counts as not ended.
    while (!context.ended()) {
        if (auto const event = events.next(context); !event)
            return event.error().is(Cause::Closed);
    }
    return false;
}

// Good for one run(). It keeps references to the caller's objects, which must outlive it, and its
// methods pass their results on through the fields.
class Completion {
public:
    Completion(Context const& context, Config const& config, runtime::Runtime& runtime,
        lifecycleCompletionRequest const& request, lifecycleCompletionResult& result)
        : context_(context)
        , config_(config)
        , runtime_(runtime)
        , request_(request)
        , result_(result)
        , role_(text::toLower(text::trim(request.Role)))
        , model_(text::trim(request.ModelID))
        , schema_(text::trim(request.JSONSchema))
    {
    }

    Result<> run()
    {
        // The order is fixed: the scope and the resolved instance feed the execution request, and
        // the ledger needs that request. A failure in openAudit() needs no closing here, as that
        // method closes a turn it has begun.
        TRY(identify());
        TRY(resolveProvider());
        TRY(checkLimits());
        TRY(prepareExecution());
        TRY(openAudit());

        // From here on, every way out goes through the clean-up and closes the turn.
        auto outcome = execute();
        if (auto const completed = completeTurn(outcome ? runtime::TurnStatus::completed : runtime::TurnStatus::failed);
            !completed) {
            // Replaces an earlier failure code, while the returned error still begins with the
            // earlier text.
            result_.Failure = { "audit_persistence", completed.error().text() };
            addFailure(outcome, completed.error().within("complete lifecycle audit turn"));
        }
        return outcome;
    }

private:
    Result<> identify();
    Result<> resolveProvider();
    Result<> checkLimits();
    Result<> prepareResponse();
    Result<> prepareExecution();
    Result<> openAudit();
    Result<> completeTurn(std::string_view status);
    runtime::TurnKey auditKey() const
    {
        // Usable only after openAudit() has copied the ledger's session and segment IDs into the
        // result.
        return { scope_, result_.AuditSessionID, result_.AuditSegmentID, result_.RequestID };
    }

    Result<> execute();
    Result<> runTurn(Context const& turn);
    Result<> readAnswer(Context const& turn, SessionHandle&);
    Result<> store(EventEnvelope const&);
    Result<> verifyWorkspace();
    std::unexpected<Error> contextEnded(Context const& turn);

    Context const& context_;
    Config const& config_;
    runtime::Runtime& runtime_;
    lifecycleCompletionRequest const& request_;
    lifecycleCompletionResult& result_;
    std::string const role_;
    std::string const model_;
    std::string_view const schema_;

    runtime::localAIRuntimeScope scope_;
    std::shared_ptr<Adapter> adapter_;
    ProviderInstance instance_;
    bool isDelegated_ = false; // the cloud runs the turn, with the task's token
    ExecutionRequest execution_;
    std::string fingerprint_; // empty if the model may write
    Duration fingerprintTime_ {};
};

Result<> Completion::identify()
{
    scope_ = { request_.TenantID, request_.UserID };
    // Both IDs or neither: tenant 7 with user 0 is refused, while 0 and 0 fall back to the
    // configured account.
    if ((scope_.TenantID == 0) != (scope_.UserID == 0))
        return fail("lifecycle completion task identity is incomplete");
    if (scope_.TenantID == 0)
        scope_ = { config_.tenant_id, config_.user_id };
    if (!scope_.valid())
        return fail("lifecycle completion runtime identity is incomplete");
    if (role_.empty() || text::isBlank(request_.ProviderInstanceID) || text::isBlank(request_.Input))
        return fail("lifecycle completion request is incomplete");
    return {};
}

Result<> Completion::resolveProvider()
{
    auto resolved = TRY(
        within("resolve lifecycle runtime adapter", runtime_.registry.Resolve(context_, request_.ProviderInstanceID)));
    adapter_ = std::move(resolved.adapter);
    instance_ = std::move(resolved.instance);

    auto const& executor = request_.CloudExecutor;
    // The proxy check stands before the executor's ID, which is dereferenced only if that check
    // has passed. If one condition fails, for example because the models differ, the turn is an
    // ordinary one and the instance has to be ready.
    isDelegated_ = instance_.ID == "cloud-desktop" && instance_.Location == "cloud"
        && lifecycleExecutorUsesCloudProxy(request_.CloudDelegation, executor) && *executor.ProviderInstanceID > 0
        && model_ == text::trim(executor.Model);
    if (!isDelegated_ && !instance_.Health.ready())
        return fail("lifecycle runtime adapter is not ready");
    result_.Provenance = { instance_.ID, instance_.Provider, instance_.AdapterID, instance_.Transport,
        instance_.RunnerID, instance_.Location, model_, instance_.Health.Version };
    return {};
}

Result<> Completion::checkLimits()
{
    auto const& limits = request_.EffectiveLimits;
    auto const refuse
        = [&](char const* reason) { return failWith(result_, "unsupported_limit", Error(std::string(reason))); };
    if (limits.TimeLimitSeconds && *limits.TimeLimitSeconds <= 0)
        return refuse("effective lifecycle time limit must be positive");
    // Nothing in this class stops a turn at a number of tokens or a cost, so such a limit is
    // refused rather than ignored.
    if (limits.TokenLimit)
        return refuse("selected lifecycle runtime cannot guarantee the effective token limit");
    if (limits.CostLimitMicros)
        return refuse("selected lifecycle runtime cannot guarantee the effective cost limit");
    return {};
}

// Hands the schema to the provider if that can enforce it, otherwise to the model.
Result<> Completion::prepareResponse()
{
    execution_.Instructions = trimmed(request_.Instructions);
    execution_.Response = { .Format = "text" };
    result_.StructuredRequested = !schema_.empty();
    if (schema_.empty())
        return {};
    ResponseContract const contract { .Format = "json", .JSONSchema = { std::string(schema_) } };
    TRY(contract.Validate());
    TRY(validateLifecycleSchemaDefinition(schema_));
    // StructuredApplied tells that the schema went to the provider. Otherwise it joins the
    // instructions and the flag stays as it was. In both cases finish() checks the answer against
    // the schema.
    if (instance_.Capabilities.StructuredOutput) {
        execution_.Response = contract;
        result_.StructuredApplied = true;
        return {};
    }
    if (!execution_.Instructions.empty())
        execution_.Instructions += "\n\n";
    execution_.Instructions
        += fmt::format("Return only valid JSON matching this JSON Schema. Do not use Markdown fences "
                       "or add prose:\n{}",
            schema_);
    return {};
}

Result<> Completion::prepareExecution()
{
    TRY(within("lifecycle response contract", prepareResponse()));

    bool const isReadOnly = lifecycleRoleReadOnly(role_);
    // A read-only role overrides what the request asks for: a "judge" with posture "auto" still
    // gets "read-only" and "ask". A role that may write keeps its own values, with "ask" for an
    // empty posture.
    result_.AppliedWorkspaceAccess = isReadOnly ? "read-only" : trimmed(request_.WorkspaceAccess);
    result_.AppliedPermissionPosture
        = isReadOnly || request_.PermissionPosture.empty() ? "ask" : request_.PermissionPosture;
    // Goes by the access and not the role, so a writing role that asks for "read-only" is verified
    // too. The time taken sets the budget for the second fingerprint.
    if (result_.AppliedWorkspaceAccess == "read-only") {
        auto const start = SteadyClock::now();
        fingerprint_ = TRY(within("fingerprint read-only lifecycle workspace",
            lifecycleWorkspaceFingerprint(context_, request_.WorkingDirectory)));
        fingerprintTime_ = SteadyClock::now() - start;
    }

    result_.RequestID = fmt::format("lifecycle:{}:{}", role_, TRY(crypto::newUuid()));
    result_.LogicalConversationID = "code-lifecycle:" + TRY(crypto::newUuid());
    result_.SegmentID = TRY(crypto::newUuid());

    execution_.SchemaVersion = SchemaVersion;
    execution_.RequestID = result_.RequestID;
    execution_.TenantID = scope_.TenantID;
    execution_.UserID = scope_.UserID;
    execution_.LogicalConversationID = result_.LogicalConversationID;
    execution_.SegmentID = result_.SegmentID;
    execution_.ProviderInstanceID = instance_.ID;
    execution_.RunnerID = instance_.RunnerID;
    execution_.WorkingDirectory = request_.WorkingDirectory;
    execution_.Profile = "structured";
    execution_.Operation = "respond";
    execution_.ModelID = model_;
    execution_.ReasoningEffort = trimmed(request_.ReasoningEffort);
    execution_.ServiceTier = trimmed(request_.ServiceTier);
    execution_.Controls = request_.Controls;
    execution_.PermissionPosture = result_.AppliedPermissionPosture;
    execution_.WorkspaceAccess = result_.AppliedWorkspaceAccess;
    execution_.ResourceType = trimmed(request_.ResourceType);
    execution_.ResourceRef = trimmed(request_.ResourceRef);
    execution_.Input = request_.Input;
    execution_.ToolProfileID = trimmed(request_.ToolProfileID);
    return within("validate lifecycle runtime request", execution_.Validate(instance_.Capabilities));
}

// Writes all that identifies the turn to the ledger. A turn that can't be audited never reaches the model.
Result<> Completion::openAudit()
{
    auto const refuse = [&](std::string_view step, Error const& cause) {
        (void)failWith(result_, "audit_persistence", cause);
        return fail(cause.within(step));
    };

    // A copy, so the changes below reach the ledger's admission but not the instance used for the
    // turn. A delegated turn skips the check for readiness, and is admitted as ready.
    auto admitted = instance_;
    if (isDelegated_)
        admitted.Health.State = "ready";
    if (isDelegated_ || admitted.Models.empty()) // an instance without a model list serves any model
        admitted.Models = { { .ID = model_ } };
    auto const admission = runtime_.ledger.admitLifecycleAudit(scope_,
        { .ClientRequestID = result_.RequestID,
            .LogicalConversationID = result_.LogicalConversationID,
            .Feature = "code",
            .Surface = "lifecycle:" + role_,
            .ProviderInstanceID = instance_.ID,
            .Model = model_,
            .PermissionPosture = result_.AppliedPermissionPosture,
            .ToolProfile = execution_.ToolProfileID,
            .DataPolicy = "standard",
            .ResourceType = execution_.ResourceType,
            .ResourceRef = execution_.ResourceRef },
        admitted);
    if (!admission)
        return refuse("admit lifecycle audit session", admission.error());
    result_.AuditSessionID = admission->ID;
    result_.AuditSegmentID = admission->SegmentID;
    // Replaces the provisional IDs from prepareExecution(). Events must carry the request's IDs
    // and Stop() goes by its segment, so the request has to hold the ledger's before the adapter
    // starts.
    execution_.LogicalConversationID = result_.LogicalConversationID = admission->LogicalConversationID;
    execution_.SegmentID = result_.SegmentID = admission->SegmentID;

    if (auto const begun = runtime_.ledger.BeginTurn(auditKey()); !begun)
        return refuse("begin lifecycle audit turn", begun.error());

    auto opened = Result<>();
    if (auto const bound = runtime_.ledger.BindTurnExecutionRequest(auditKey(), execution_); !bound)
        opened = refuse("bind lifecycle audit request", bound.error());
    else if (auto const marked = runtime_.ledger.MarkTurnEffectStarted(auditKey()); !marked)
        opened = refuse("start lifecycle audit effect", marked.error());
    // The turn has begun by now, and run() returns without closing it if this method fails, so it
    // is closed as failed here.
    if (!opened) {
        if (auto const completed = completeTurn(runtime::TurnStatus::failed); !completed)
            addFailure(opened, refuse("complete lifecycle audit turn", completed.error()).error());
    }
    return opened;
}

Result<> Completion::completeTurn(std::string_view status)
{
    return runtime_.ledger.CompleteTurn(auditKey(), status);
}

Result<> Completion::execute()
{
    auto limited = context_;
    // Without a limit, the turn ends with the caller's context at the latest. A limit above the
    // maximum is cut to it, 31,622,400 seconds, before it reaches the clock.
    if (auto const seconds = request_.EffectiveLimits.TimeLimitSeconds)
        limited = context_.withTimeout(std::chrono::seconds(std::min(*seconds, maxTimeLimitSeconds)));
    Cancellation const turn(limited);
    auto outcome = runTurn(turn.context());
    // Runs after a failed turn too, since the model may have changed files before it failed.
    if (auto const verified = verifyWorkspace(); !verified)
        addFailure(outcome, verified.error());
    return outcome;
}

Result<> Completion::runTurn(Context const& turn)
{
    // The adapter gets this copy in a delegated turn, so the result itself isn't written while the
    // stream runs.
    auto const provenance = std::make_shared<lifecycleCompletionProvenance>(result_.Provenance);
    if (isDelegated_) {
        auto const& executor = request_.CloudExecutor;
        execution_.LifecycleExecution = { request_.CloudDelegation, request_.Role, *executor.ProviderInstanceID,
            trimmed(executor.Model), trimmed(executor.ReasoningEffort), executor, provenance };
    }
    auto started = within("start lifecycle runtime", adapter_->Start(turn, execution_));
    if (!started && turn.deadlineExceeded() && !context_.ended())
        return contextEnded(turn);
    auto provider = TRY(std::move(started));

    auto outcome = readAnswer(turn, provider);
    // Not derived from the turn, which may have ended already; the provider must be stopped all
    // the same.
    auto const cleanUp = Context::background().withTimeout(cleanUpTimeout);
    if (auto const stopped = adapter_->Stop(cleanUp, execution_.SegmentID); !stopped) {
        if (!result_.Failure)
            result_.Failure = { "cleanup", stopped.error().text() };
        addFailure(outcome, stopped.error().within("stop lifecycle runtime"));
    }
    // Until its stream has ended, the provider may still change the workspace and write its provenance.
    if (waitForEnd(cleanUp, provider.Events))
        result_.Provenance = *provenance;
    return outcome;
}

Result<> Completion::readAnswer(Context const& turn, SessionHandle& provider)
{
    auto const& can = instance_.Capabilities;
    // Skipped just for a provider without sessions, resume or a session reference. It comes before
    // the first event is read, so a turn that the ledger can't tie to its session yields no
    // output.
    if (!text::isBlank(provider.NativeSessionRef) || can.Sessions || can.Resume) {
        auto const bound = runtime_.ledger.BindTurnNativeEffectRef(auditKey(), provider.NativeSessionRef);
        if (!bound) {
            (void)failWith(result_, "audit_persistence", bound.error());
            return fail(bound.error().within("bind lifecycle audit effect"));
        }
    }
    CompletionEvents events(execution_, result_);
    while (true) {
        auto const event = provider.Events.next(turn);
        // Tested before the event, so that a stream broken off by the deadline isn't taken for a
        // finished answer, and an event that comes too late is dropped.
        if (turn.ended())
            return contextEnded(turn);
        if (!event)
            return events.finish(schema_);
        ++result_.EventCount;
        if (auto const valid = events.validateLifecycleCompletionEvent(*event); !valid)
            return failWith(result_, "invalid_event", valid.error());
        // Stored first, so the ledger also holds an event that apply() then refuses, such as a
        // request for approval.
        TRY(store(*event));
        TRY(events.apply(*event));
    }
}

Result<> Completion::store(EventEnvelope const& event)
{
    auto const stored = runtime_.ledger.AppendEvent(auditKey(), event);
    if (!stored)
        return failWith(result_, "audit_persistence", stored.error());
    // The count is raised before the call, so 1 means the first event. The sequence marked is the
    // ledger's, not the provider's.
    if (result_.EventCount > 1)
        return {};
    auto const marked = runtime_.ledger.SetTurnFirstEventSequence(auditKey(), stored->Sequence);
    if (!marked) {
        (void)failWith(result_, "audit_persistence", marked.error());
        return fail(marked.error().within("persist lifecycle audit first event sequence"));
    }
    return {};
}

std::unexpected<Error> Completion::contextEnded(Context const& turn)
{
    // With a limit of 60 s that has run out and the caller still waiting, this is "time_limit". If
    // the caller's own context has ended, by its deadline or otherwise, it is "cancelled".
    if (turn.deadlineExceeded() && !context_.ended())
        return failWith(result_, "time_limit", Error("lifecycle runtime exceeded its effective time limit"));
    return failWith(result_, "cancelled", turn.check().error());
}

Result<> Completion::verifyWorkspace()
{
    if (fingerprint_.empty())
        return {};
    // A large workspace needs as long as before the turn.
    auto const context = Context::background().withTimeout(std::max(cleanUpTimeout, 2 * fingerprintTime_));
    // Runs on a fresh context, because the turn's may have ended. A workspace that can't be
    // fingerprinted counts as a failure, as it can't be shown to be unchanged.
    auto const fingerprint = lifecycleWorkspaceFingerprint(context, request_.WorkingDirectory);
    if (!fingerprint) {
        (void)failWith(result_, "workspace_verification", fingerprint.error());
        return fail(fingerprint.error().within("verify read-only lifecycle workspace"));
    }
    if (*fingerprint == fingerprint_)
        return {};
    result_.WorkspaceMutationDetected = true;
    return failWith(result_, "workspace_mutation", Error("read-only lifecycle runtime changed the workspace"));
}

} // namespace

Result<> completeLifecycle(Context const& context, Config const& config, runtime::Runtime& runtime,
    lifecycleCompletionRequest const& request, lifecycleCompletionResult& result)
{
    return Completion(context, config, runtime, request, result).run();
}

bool lifecycleRoleReadOnly(std::string_view role)
{
    // Case and outer spaces don't matter: " Judge " counts as "judge".
    return text::isOneOf(text::toLower(text::trim(role)), { "plan", "judge", "design", "review" });
}

} // namespace zelvik::completions
