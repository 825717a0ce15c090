/*
 * Cuts turns off at a chosen step, lets recovery take them up from the ledger, and checks the
 * status and last event that each one ends with. A scripted fake provider plays the coding tool,
 * and its recorded calls show whether a turn was started, resumed or left alone.
 */
#include "sessions/recovery.h"
#include "sessions/test_sessions.h"

#include <semaphore>

namespace zelvik::sessions {
namespace {

using namespace airuntimeprotocol;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;

class Recovery : public testing::TestSessions {
protected:
    // Restarts with one turn that was cut off after this step. Returns its final status and its last event.
    std::string recover(Step step)
    {
        // The number of stored events grows with each recovered turn, so it serves as a new turn
        // id within the test.
        auto const id = std::to_string(storedEvents(session).size());
        strandTurn(session, id, step);
        sessions.classifyUnfinishedTurns();
        sessions.start();
        EXPECT_TRUE(eventually([&] { return turnStatus(id) != "running"; }));
        auto const last = ledger->ListEvents(scope, session.ID, 0, 0).value().back();
        return fmt::format("{} {}", turnStatus(id), last.Data.Code.empty() ? last.Data.Status : last.Data.Code);
    }

    void report(std::string status)
    {
        // The stream closes after this one event, so a status that isn't final, such as "running",
        // leaves the turn without a reported end.
        provider->setScript([status](Turn& turn) { turn.emit(EventKind::statusChanged, { .Status = status }); });
    }
};

TEST_F(Recovery, StartsATurnAgainOnlyWhenItsProviderNeverActed)
{
    EXPECT_EQ(recover(Step::RequestBound), "completed completed");
    EXPECT_EQ(recover(Step::EffectStarted), "outcome_unknown outcome_unknown");
    report("cancelled");
    EXPECT_EQ(recover(Step::ReferenceBound), "interrupted cancelled");
    // There were three turns but two calls: the one cut off at EffectStarted may have reached the
    // provider, so it is neither started nor resumed.
    EXPECT_THAT(provider->calls(), ElementsAre("Start", "Resume"));
    EXPECT_EQ(provider->requests().back().ResumeCursor, "native-0");
    EXPECT_THAT(provider->requests().back().Instructions, HasSubstr("don't repeat what is already done"));
    EXPECT_THAT(provider->requests().front().Instructions, Not(HasSubstr("already done"))) << "nothing was done";
    EXPECT_EQ(ledger->NativeSessionRef(key(session)).value(), "native-1");
}

TEST_F(Recovery, WaitsForAProviderThatIsNotReadyYet)
{
    // Says on the first Describe that it is unavailable and can't resume. Without a second look
    // the turn would end as adapter_resume_unavailable.
    struct Starting final : testing::FakeAdapter {
        Result<ProviderInstance> Describe(Context const& context) override
        {
            auto described = FakeAdapter::Describe(context);
            if (!wasAsked.exchange(true)) {
                described->Health.State = "unavailable";
                described->Capabilities.Resume = false;
            }
            return described;
        }
        std::atomic<bool> wasAsked = false;
    };
    auto const tool = std::make_shared<Starting>();
    runtime.registry.Register(instance.ID, tool);
    EXPECT_EQ(recover(Step::ReferenceBound), "completed completed");
    EXPECT_TRUE(tool->wasAsked);
    EXPECT_THAT(tool->calls(), ElementsAre("Resume"));
}

TEST_F(Recovery, EndsATurnThatCannotBeContinuedWithTheReason)
{
    // The provider did send an event here, so the turn counts as failed and its outcome not as
    // unknown.
    report("running");
    EXPECT_EQ(recover(Step::ReferenceBound), "failed execution_failed");
    provider->setScript([](Turn&) {});
    EXPECT_EQ(recover(Step::ReferenceBound), "outcome_unknown reattach_stream_empty");
    provider->setNativeSessionRef("");
    EXPECT_EQ(recover(Step::RequestBound), "outcome_unknown adapter_reattach_failed");
    // This matters only to a turn that may already have acted, which is why the next one is cut
    // off at ReferenceBound.
    instance.Capabilities.Resume = false;
    provider->setInstance(instance);
    EXPECT_EQ(recover(Step::ReferenceBound), "outcome_unknown adapter_resume_unavailable");
    ASSERT_TRUE(runtime.registry.Close());
    EXPECT_EQ(recover(Step::RequestBound), "outcome_unknown adapter_resume_unavailable");
}

TEST_F(Recovery, ATurnThatCannotGoOnDoesNotBlockItsSession)
{
    // Sends some text and then waits for a control message that the test doesn't send, so the
    // one-second limit of the environment below has to end the turn.
    provider->setScript([](Turn& turn) {
        turn.emit(EventKind::messageDelta, { .Text = "Hello" });
        (void)turn.nextControl();
    });
    strandTurn(session, "endless", Step::ReferenceBound);
    ASSERT_TRUE(ledger->RecoverRunningTurns());
    {
        Cancellation shutdown(Context::background());
        TurnEnvironment const environment { runtime, builderEvents, diagnostics, shutdown.context(),
            std::chrono::seconds(1) };
        TurnRecovery recovery(environment, config, log);
        recovery.start();
        EXPECT_TRUE(eventually([&] { return turnStatus("endless") == "interrupted"; }));
        // The recovery's tasks wait on this context, so it is ended before recovery is destroyed.
        shutdown.cancel();
    }

    // Makes the ledger refuse the script's "Hello", so that recording an event fails in the middle
    // of a turn.
    execute("CREATE TRIGGER full BEFORE INSERT ON ai_runtime_events WHEN new.kind = 'message.delta' "
            "BEGIN SELECT RAISE(ABORT, 'disk full'); END");
    EXPECT_EQ(recover(Step::ReferenceBound), "failed execution_failed");
}

TEST_F(Recovery, ContinuesTurnsAfterASignInAtMost25AtOnceAndLeavesThemRunningAtShutdown)
{
    // Each permit ends one turn. The wait for it is short so that the script also notices when its
    // context ends.
    std::counting_semaphore<> ends(0);
    provider->setScript([&](Turn& turn) {
        while (!turn.context.ended()) {
            if (ends.try_acquire_for(std::chrono::milliseconds(2)))
                return (void)turn.emit(EventKind::statusChanged, { .Status = "completed" });
        }
    });
    for (int i = 0; i < 30; ++i)
        strandTurn(admit(admissionRequest(std::to_string(i))), "turn", Step::ReferenceBound);
    sessions.classifyUnfinishedTurns();
    auto const signIn = [&](std::uint64_t user) {
        ASSERT_TRUE(config.change([&](Config& values) { values.user_id = user; }));
        sessions.onSignedIn();
    };
    auto const turns = [&] { return column("SELECT status || ' ' || count(*) FROM ai_runtime_turns GROUP BY status"); };
    // This user has no turns here, so start() claims none.
    signIn(2);
    sessions.start();
    EXPECT_THAT(turns(), ElementsAre("recovering 30"));
    signIn(1);
    EXPECT_TRUE(eventually([&] { return provider->calls().size() == 25; }));
    EXPECT_THAT(turns(), ElementsAre("recovering 5", "running 25"));
    // Three ends make room for three of the five that wait, which brings the calls to 28 and
    // leaves 25 turns running and 2 recovering.
    ends.release(3);
    EXPECT_TRUE(eventually([&] { return provider->calls().size() == 28; }));
    sessions.stop();
    EXPECT_THAT(turns(), ElementsAre("completed 3", "recovering 2", "running 25"));
}

} // namespace
} // namespace zelvik::sessions
