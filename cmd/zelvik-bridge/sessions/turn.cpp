#include "sessions/turn.h"

#include "base/text.h"
#include "toolcontext/conversation_id.h"

namespace zelvik::sessions {

using namespace airuntimeprotocol;
using text::quote;

namespace {

constexpr auto providerExitTimeout = std::chrono::seconds(2);

class Turn {
public:
    Turn(TurnEnvironment const& environment, Caller const& caller, std::string const& sessionId,
        localAIRuntimeTurnRequest const& request, TurnListener& listener)
        : environment_(environment)
        , runtime_(environment.runtime)
        , diagnostics_(environment.diagnostics)
        , caller_(caller)
        , sessionId_(sessionId)
        , request_(request)
        , listener_(listener)
        , logIds_(fmt::format("session={} request={}", quote(sessionId), quote(request.RequestID)))
        , recorder_(runtime_, caller.scope, sessionId, request.SegmentID, request.RequestID)
    {
    }

    Result<> run(Context const& client);

private:
    Result<runtime::BegunTurn> begin(Context const& client);
    void replay(Context const& client, runtime::BegunTurn const&);
    void runToEnd();

    // Each of these fails when the turn can't go on.
    Result<> execute(Context const&);
    Result<> recordInput();
    Result<> launch(Context const&, Adapter&, ExecutionRequest);
    Result<SessionHandle> callAdapter(Context const&, Adapter&, ExecutionRequest);
    Result<> recordEvents(Context const&);
    Result<> recordBuilderEvent(builder::runtimeBuilderEvent const&, std::string_view stage);

    void listenToBuilder(ExecutionRequest const&);
    void waitForProviderExit();

    TurnEnvironment const& environment_;
    runtime::Runtime& runtime_;
    Log& diagnostics_;
    Caller const& caller_;
    std::string const& sessionId_;
    localAIRuntimeTurnRequest const& request_;
    TurnListener& listener_;
    std::string const logIds_;
    TurnRecorder recorder_;

    ProviderInstance instance_;
    runtime::localAIRuntimeAdmission admission_;
    std::optional<EventStream> providerEvents_;
    std::shared_ptr<builder::BuilderEvents::Sink> builderEvents_; // null unless the turn works with a builder

    // For the diagnostic log.
    std::string_view stage_ = "provider_resolution";
    std::string_view result_ = "failed";
};

Result<> Turn::run(Context const& client)
{
    auto const start = runtime_.clock.steadyNow();
    auto const logKind = fmt::format("profile={} operation={}", quote(request_.Profile), quote(request_.Operation));
    diagnostics_("runtime_turn_start {} segment={} {} attachments={} resume={}", logIds_, quote(request_.SegmentID),
        logKind, request_.Attachments.size(), request_.Resume);

    auto const begun = begin(client);
    if (begun) {
        listener_.onBegin();
        begun->existed ? replay(client, *begun) : runToEnd();
    }

    diagnostics_("runtime_turn_finish {} {} result={} stage={} elapsed_ms={}", logIds_, logKind, quote(result_),
        quote(stage_), (runtime_.clock.steadyNow() - start) / std::chrono::milliseconds(1));
    TRY(begun);
    return {};
}

Result<runtime::BegunTurn> Turn::begin(Context const& client)
{
    auto const providerId = providerForLocalSession(runtime_, caller_, sessionId_);
    instance_ = TRY(failsAs(errUnknownResource, runtime_.registry.Resolve(client, providerId))).instance;

    stage_ = "admission_load";
    admission_ = TRY(failsAs(errUnknownResource, runtime_.ledger.LoadAdmission(caller_.scope, sessionId_, instance_)))
                     .admission;
    if (admission_.SegmentID != request_.SegmentID)
        return fail(errUnknownResource);

    stage_ = "offline_grant";
    TRY(checkGrant(client, runtime_, caller_, admission_.PermissionPosture));

    stage_ = "begin_turn";
    return failsAs(errUnknownResource,
        runtime_.ledger.BeginTurn(caller_.scope, sessionId_, request_.SegmentID, request_.RequestID));
}

void Turn::replay(Context const& client, runtime::BegunTurn const& turn)
{
    result_ = "replayed";
    stage_ = "complete";
    // A first sequence of 0 means that the turn has no events yet.
    for (auto next = turn.firstSequence; next != 0 && !client.ended();) {
        auto const page = runtime_.ledger.ListTurnEvents(caller_.scope, sessionId_, next, turn.lastSequence)
                              .value_or(std::vector<EventEnvelope>());
        for (auto const& event : page)
            listener_.onEvent(event);
        next = std::ssize(page) == runtime::maxEventsPerPage ? page.back().Sequence + 1 : 0;
    }
    listener_.onDone();
}

void Turn::runToEnd()
{
    Cancellation cancellation(environment_.untilShutdown);
    auto const context = cancellation.context().withTimeout(environment_.timeout);
    bool const executed = execute(context).has_value();
    bool const timedOut = context.deadlineExceeded();
    bool const cutOff = timedOut || environment_.untilShutdown.ended();
    cancellation.cancel();
    builderEvents_.reset();

    if (recorder_.hasFinalStatus() && (executed || cutOff)) {
        recorder_.complete();
        result_ = "success";
        stage_ = "complete";
    } else if (environment_.untilShutdown.ended()) {
        return;
    } else {
        waitForProviderExit();
        listener_.onEvent(timedOut ? recorder_.completeAsInterrupted() : recorder_.completeAsFailed());
    }
    listener_.onDone();
}

Result<> Turn::execute(Context const& context)
{
    stage_ = "input_event";
    TRY(recordInput());

    stage_ = "execution_validation";
    auto execution = makeExecutionRequest(request_, caller_.scope, admission_, instance_);
    auto const provider = TRY(runtime_.registry.Resolve(context, instance_.ID));
    instance_ = provider.instance;
    TRY(execution.Validate(instance_.Capabilities));

    stage_ = "execution_intent";
    TRY(runtime_.ledger.BindTurnExecutionRequest(caller_.scope, sessionId_, request_.RequestID, execution));
    listenToBuilder(execution);

    stage_ = "effect_intent";
    TRY(context.check()); // a turn that is cut off here can still be started after the restart
    TRY(runtime_.ledger.MarkTurnEffectStarted(caller_.scope, sessionId_, request_.RequestID));
    TRY(launch(context, *provider.adapter, std::move(execution)));

    stage_ = "event_stream";
    TRY(recordEvents(context));
    if (!recorder_.hasProviderEvents()) {
        stage_ = "empty_event_stream";
        diagnostics_("runtime_turn_empty_stream {} provider={}", logIds_, quote(instance_.Provider));
    }
    return {};
}

Result<> Turn::recordInput()
{
    auto const input = TRY(recorder_.append({ .EventID = "input:" + request_.RequestID,
        .Kind = EventKind::messageCompleted,
        .Data = { .Text = request_.Input, .Role = "user", .Attachments = request_.Attachments } }));
    (void)runtime_.ledger.SetTurnFirstEventSequence(caller_.scope, sessionId_, request_.RequestID, input.Sequence);
    listener_.onEvent(input);
    return {};
}

Result<> Turn::launch(Context const& context, Adapter& adapter, ExecutionRequest execution)
{
    stage_ = request_.Resume ? "adapter_resume" : "adapter_start";
    auto const unusable = [&](Error const& error) {
        diagnostics_("runtime_turn_adapter_failure {} provider={} stage={} error={}", logIds_,
            quote(instance_.Provider), quote(stage_), loggable(error));
        return fail(error);
    };
    auto handle = callAdapter(context, adapter, std::move(execution));
    if (!handle)
        return unusable(handle.error());
    providerEvents_ = std::move(handle->Events);
    bool const hasReference = !text::isBlank(handle->NativeSessionRef);
    if (instance_.Capabilities.Sessions && !hasReference)
        return unusable(Error("adapter returned an incomplete session handle"));

    stage_ = "native_session_persist";
    if (!hasReference)
        return {};
    return runtime_.ledger.BindTurnNativeEffectRef(
        caller_.scope, sessionId_, request_.SegmentID, request_.RequestID, handle->NativeSessionRef);
}

Result<SessionHandle> Turn::callAdapter(Context const& context, Adapter& adapter, ExecutionRequest execution)
{
    if (!request_.Resume)
        return adapter.Start(context, execution);
    execution.ResumeCursor = TRY(runtime_.ledger.NativeSessionRef(caller_.scope, sessionId_, request_.SegmentID));
    return adapter.Resume(context, execution);
}

// Returns when the provider has closed its stream.
Result<> Turn::recordEvents(Context const& context)
{
    builder::BuilderEvents::Sink noBuilderEvents(0);
    auto& builderEvents = builderEvents_ ? *builderEvents_ : noBuilderEvents;
    TurnRecorder::OnStored const onStored = std::bind_front(&TurnListener::onEvent, &listener_);
    while (auto next = providerEvents_->next(context, builderEvents)) {
        if (auto* event = std::get_if<EventEnvelope>(&*next))
            TRY(recorder_.appendFromProvider(context, std::move(*event), *providerEvents_, onStored));
        else
            TRY(recordBuilderEvent(std::get<builder::runtimeBuilderEvent>(*next), "provider_stream"));
    }
    TRY(context.check());
    for (auto const& event : builderEvents.drain())
        TRY(recordBuilderEvent(event, "stream_drain"));
    return {};
}

Result<> Turn::recordBuilderEvent(builder::runtimeBuilderEvent const& event, std::string_view stage)
{
    diagnostics_("runtime_builder_event {} event={} stage={}", logIds_, quote(event.Event), quote(stage));
    auto envelope = TRY(builder::runtimeBuilderToolEvent(event, runtime_.clock.now()));
    listener_.onEvent(TRY(recorder_.append(std::move(envelope))));
    return {};
}

void Turn::listenToBuilder(ExecutionRequest const& execution)
{
    if (!isBuilderResource(execution.ResourceType))
        return;
    auto const conversationId = toolcontext::managedBuilderConversationID(execution);
    builderEvents_ = environment_.builderEvents.registerRuntimeBuilderEventSink(conversationId);
    if (builderEvents_)
        diagnostics_("runtime_builder_sink conversation={} {} result=\"registered\"", quote(conversationId), logIds_);
    else
        diagnostics_("runtime_builder_sink {} result=\"skipped\"", logIds_);
}

// An adapter frees the segment before it closes the stream. Waiting for that lets the next turn start at once.
void Turn::waitForProviderExit()
{
    auto const context = environment_.untilShutdown.withTimeout(providerExitTimeout);
    while (providerEvents_ && !context.ended() && providerEvents_->next(context)) { }
    providerEvents_.reset();
}

} // namespace

Result<> runTurn(Context const& client, TurnEnvironment const& environment, Caller const& caller,
    std::string const& sessionId, localAIRuntimeTurnRequest const& request, TurnListener& listener)
{
    std::vector<std::string> missing;
    if (text::isBlank(request.RequestID))
        missing.push_back("RequestID");
    if (text::isBlank(request.SegmentID))
        missing.push_back("SegmentID");
    if (!missing.empty()) {
        environment.diagnostics("runtime_turn_rejected session={} stage=\"validation\" missing={}", quote(sessionId),
            quote(text::join(missing, ",")));
        return fail(errInvalidRequest);
    }
    return Turn(environment, caller, sessionId, request, listener).run(client);
}

} // namespace zelvik::sessions
