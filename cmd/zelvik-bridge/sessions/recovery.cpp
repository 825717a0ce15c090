/*
 * Picks up turns that the ledger holds as recovering and runs each in its own task. start() makes
 * a first pass, and a loop makes another whenever wake_ holds a value, which a sign-in or the end
 * of a recovered turn puts there. A turn is started anew or resumed, its events go through a
 * TurnRecorder to the ledger, and the way it ended decides its final status. running_ limits how
 * many turns are claimed.
 */
#include "sessions/recovery.h"

#include "base/text.h"

namespace zelvik::sessions {

using namespace airuntimeprotocol;
using runtime::localAIRuntimeRecovery;

namespace {

constexpr std::int64_t maxReattachedTurns = 25;

// The provider's session already holds the message, and perhaps what was done for it. Without this, a model takes the
// second one for a wish to do it all again.
constexpr std::string_view repetitionNote
    = "The user's last message is sent again only because Zelvik was restarted while you worked on it. Go on where you "
      "stopped, and don't repeat what is already done.";

// After a power cut everything on the computer starts at once, and a coding tool can take long to say that it is ready.
Result<runtime::ResolvedAdapter> resolveWhenReady(
    Context const& context, runtime::localAIRuntimeRegistry const& registry, std::string_view providerId)
{
    auto const patience = context.withTimeout(std::chrono::minutes(1));
    while (true) {
        auto provider = registry.Resolve(context, providerId);
        // Only the waiting is limited to a minute. When that is over, the last answer is returned
        // even if it is still "unavailable", and a failed Resolve is returned at once.
        if (!provider || provider->instance.Health.State != "unavailable" || !patience.sleep(std::chrono::seconds(1)))
            return provider;
    }
}

// Starts the provider again when it never acted, and resumes its session otherwise. The error's text is a reason code.
Result<EventStream> reattach(
    Context const& context, runtime::Runtime& runtime, localAIRuntimeRecovery const& turn, RunningTurn& running)
{
    bool const neverStarted = turn.EffectState == "admitted";
    auto const provider = resolveWhenReady(context, runtime.registry, turn.ProviderID);
    if (!provider || (!neverStarted && !provider->instance.Capabilities.Resume))
        return fail("adapter_resume_unavailable");
    // Recorded before the call to Start, so that a stop in between leaves a turn that no longer
    // counts as "admitted" and isn't started twice.
    if (neverStarted && !runtime.ledger.MarkTurnEffectStarted(turn.key))
        return fail("effect_intent_failed");

    running.begin(provider->adapter);
    auto request = turn.Request;
    if (!neverStarted) {
        request.ResumeCursor = turn.NativeRef;
        // The trim removes the two line breaks at the front when the request had no instructions.
        request.Instructions = text::trim(fmt::format("{}\n\n{}", request.Instructions, repetitionNote));
    }
    auto handle
        = neverStarted ? provider->adapter->Start(context, request) : provider->adapter->Resume(context, request);
    running.markStarted();
    if (!handle || text::isBlank(handle->NativeSessionRef))
        return fail("adapter_reattach_failed");
    // Saved before any event is read, so that another restart can resume from this session.
    if (!runtime.ledger.BindTurnNativeEffectRef(turn.key, handle->NativeSessionRef))
        return fail("native_session_persist_failed");
    return std::move(handle->Events);
}

// Returns when the provider has closed its stream.
Result<> recordEvents(Context const& context, EventStream& events, TurnRecorder& recorder)
{
    while (auto event = events.next(context))
        TRY(recorder.appendFromProvider(context, *std::move(event), events, [](auto const&) {}));
    // The events can also stop because the context has ended, and this tells that from a closed
    // stream.
    return context.check();
}

void runRecoveredAIRuntimeTurn(
    Context const& context, runtime::Runtime& runtime, localAIRuntimeRecovery const& turn, RunningTurn& running)
{
    auto events = reattach(context, runtime, turn, running);
    TurnRecorder recorder(runtime, turn.key);
    auto const read = events ? recordEvents(context, *events, recorder) : fail(events.error());
    switch (running.outcome(context, read, recorder.hasFinalStatus())) {
    case TurnEnd::Reported:
        return recorder.complete();
    case TurnEnd::Interrupted:
        return (void)recorder.completeAsInterrupted();
    // Nothing is written, so after a shutdown the ledger still shows the turn as running.
    case TurnEnd::CutOff:
        return;
    case TurnEnd::Failed:
        if (!events)
            return (void)runtime.ledger.parkRecoveredAIRuntimeTurn(turn, events.error().text());
        // The stream closed properly but the provider said nothing, so it is unknown whether it
        // did anything. Had it sent an event but no final status, the turn would be marked as
        // failed below.
        if (read && !recorder.hasProviderEvents())
            return (void)runtime.ledger.parkRecoveredAIRuntimeTurn(turn, "reattach_stream_empty");
        return (void)recorder.completeAsFailed();
    }
}

} // namespace

TurnRecovery::TurnRecovery(TurnEnvironment const& environment, ConfigStore const& config, Log& log)
    : environment_(environment)
    , config_(config)
    , log_(log)
    , tasks_(environment.untilShutdown, log)
{
}

void TurnRecovery::start()
{
    // Runs on the caller's thread, so the first turns are claimed before start() returns.
    resumeRecoveringAIRuntimeTurns();
    tasks_.start("turn recovery", [this](Context const& context) {
        while (wake_.pop(context))
            resumeRecoveringAIRuntimeTurns();
    });
    tasks_.start("ledger clean-up", [this](Context const& context) {
        do {
            auto const done = environment_.runtime.ledger.dropOldRequests(context);
            if (!done && !context.ended())
                environment_.diagnostics("runtime_ledger_clean_up result=failed error={}", loggable(done.error()));
        } while (context.sleep(std::chrono::hours(24)));
    });
}

void TurnRecovery::resumeRecoveringAIRuntimeTurns()
{
    auto const caller = signedInCaller(config_);
    // With 23 turns running there is room for 2. This function counts running_ up, and the tasks
    // count it down.
    auto const room = maxReattachedTurns - running_;
    if (!caller || room <= 0 || environment_.untilShutdown.ended()) // a shutdown makes room too
        return;
    auto const turns = environment_.runtime.ledger.ClaimRecoveringTurns(caller->scope, room);
    if (!turns) {
        environment_.diagnostics("runtime_recovery_claim result=failed error={}", loggable(turns.error()));
        return;
    }
    for (auto const& turn : *turns) {
        ++running_;
        // The turn is captured by value because the list it comes from ends with this function.
        tasks_.start("recovered turn", [this, turn](Context const& context) {
            {
                auto const running = environment_.running->add(turn.key, context);
                runRecoveredAIRuntimeTurn(
                    running->context().withTimeout(environment_.timeout), environment_.runtime, turn, *running);
            }
            // Counted down before the wake-up, or the loop could find no room and wait again. The
            // queue holds one value, so when it is full another pass is already due.
            --running_;
            wake_.tryPush(true);
        });
    }
    if (!turns->empty())
        log_("reattaching {} recoverable AI runtime turn(s)", turns->size());
}

} // namespace zelvik::sessions
