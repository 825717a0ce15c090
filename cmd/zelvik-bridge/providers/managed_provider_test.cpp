#include "providers/managed_provider.h"

#include "base/log.h"
#include "base/queue.h"
#include "testing/error_text.h"
#include "testing/fake_adapter.h"
#include "testing/test_clock.h"

#include <future>
#include <gmock/gmock.h>
#include <thread>

namespace zelvik::providers {
namespace {

using namespace airuntimeprotocol;
using namespace std::chrono_literals;
using launch::managedSetupStatus;
using ::testing::Contains;
using ::testing::ElementsAre;
using testing::errorText;
using testing::FakeAdapter;
using ::testing::IsEmpty;

managedSetupStatus const readyStatus { .Installed = true, .Authenticated = true, .Verified = true, .Version = "2.1.0" };

class FakeSetup final : public launch::managedSetupProbe {
public:
    managedSetupStatus Status(Context const&) override
    {
        ++calls;
        std::lock_guard lock(mutex_);
        return status_;
    }
    void set(managedSetupStatus status)
    {
        std::lock_guard lock(mutex_);
        status_ = std::move(status);
    }
    std::unique_lock<std::mutex> hang() { return std::unique_lock(mutex_); } // as long as the lock is held
    std::atomic<int> calls = 0;

private:
    std::mutex mutex_;
    managedSetupStatus status_ = readyStatus;
};

struct FakeTool final : FakeAdapter {
    bool IsUsable() const override { return usable; }
    Result<SessionHandle> Start(Context const& context, ExecutionRequest const& given) override
    {
        if (!readsInput)
            (void)closed.pop(Context::background()); // whatever the context says
        return FakeAdapter::Start(context, given);
    }
    Result<> Interrupt(Context const& context, std::string_view segmentId) override
    {
        if (!answers)
            (void)context.sleep(1h);
        TRY(context.check());
        return FakeAdapter::Interrupt(context, segmentId);
    }
    Result<> Close() override
    {
        closed.close();
        return FakeAdapter::Close();
    }
    bool EndIdleProcess() override
    {
        isAsked = true;
        std::lock_guard lock(ending);
        return !runsCommand && FakeAdapter::EndIdleProcess();
    }
    std::atomic<bool> usable = true;
    std::atomic<bool> answers = true;
    std::atomic<bool> readsInput = true;
    Queue<bool> closed { 0 };              // never holds a value
    std::atomic<bool> runsCommand = false; // in the background
    std::atomic<bool> isAsked = false;     // to end
    std::mutex ending;                     // held as long as the process takes to end
};

struct ManagedProviderTest : ::testing::Test {
    ManagedProviderTest()
    {
        auto instance = testing::sampleProviderInstance("claude-desktop");
        instance.Provider = "inner";
        inner->setInstance(instance);
    }

    std::shared_ptr<managedProviderAdapter> makeProvider()
    {
        auto base = testing::sampleProviderInstance("claude-desktop");
        base.Provider = "anthropic";
        base.Capabilities = { .TextOutput = true };
        base.Models = {};
        return std::make_shared<managedProviderAdapter>(ManagedProvider { .base = std::move(base),
                                                            .setup = setup,
                                                            .compatibility = { "2.0.0", "2.1.224" },
                                                            .build = [this]() -> Result<std::shared_ptr<Adapter>> {
                                                                ++builds;
                                                                if (!buildFailure.empty())
                                                                    return fail("{}", buildFailure);
                                                                return inner;
                                                            },
                                                            .closeExtra = [this] { ++extraCloses; },
                                                            .rules = permission::defaultRuleset },
            clock, silentLog());
    }

    // "<state> <models> <catalogue error>", with "stale" and "refreshing" if they are set.
    std::string describe()
    {
        auto const instance = provider->Describe(context).value();
        auto const& catalogue = instance.Catalogue.value();
        return fmt::format("{} {} {}{}{}", instance.Health.State, instance.Models.size(), catalogue.Error,
            catalogue.Stale ? " stale" : "", catalogue.Refreshing ? " refreshing" : "");
    }

    // Each minute the provider looks whether the tool's process is still needed.
    void pass(std::chrono::minutes duration)
    {
        for (; duration > 0min; duration -= 1min) {
            ASSERT_LE(clock.waitForSleeper(), 1min);
            clock.advance(1min);
        }
    }

    bool hasEnded() const { return std::ranges::count(inner->calls(), "Close") > 0; }

    Context const context = Context::background().withTimeout(30s);
    ExecutionRequest request = testing::sampleExecutionRequest();
    testing::TestClock clock;
    std::shared_ptr<FakeSetup> const setup = std::make_shared<FakeSetup>();
    std::shared_ptr<FakeTool> const inner = std::make_shared<FakeTool>();
    std::atomic<int> builds = 0;
    std::string buildFailure;
    std::atomic<int> extraCloses = 0;
    std::shared_ptr<managedProviderAdapter> const provider = makeProvider();
};

TEST(ManagedHealth, FollowsTheSetupStatus)
{
    struct {
        managedSetupStatus status;
        std::string minimum;
        std::string expected;
    } const cases[] = {
        { { .Message = " " }, "", "unavailable Provider CLI is not installed" },
        { { .Message = " CLI is not installed " }, "", "unavailable CLI is not installed" },
        { { .Installed = true }, "", "authentication-required Provider authentication is required" },
        { { .Installed = true, .Message = "late", .Unanswered = true }, "", "unavailable late" },
        { { .Installed = true, .Authenticated = true, .Message = "ignored" }, "",
            "degraded External executable override is unverified" },
        { { true, true, true, "1.9.9" }, "2.0.0",
            "degraded Provider CLI is older than the tested compatibility range" },
        { { true, true, true, "2.0" }, "2.0.0", "ready " },
        { { true, true, true, "99" }, "2.0.0", "ready " },
        { { true, true, true, "" }, "", "ready " },
    };
    for (auto const& [status, minimum, expected] : cases) {
        auto const health = managedHealth(status, { minimum, "2.1" }, Time());
        EXPECT_EQ(health.State + " " + health.Message, expected);
        EXPECT_EQ(health.Late, status.Unanswered);
    }
    auto const health = managedHealth({ true, true, true, std::string(60, '1'), " 3.0 " }, { "1", "2" }, Time(1min));
    EXPECT_EQ(health.Version, std::string(40, '1'));
    EXPECT_EQ(health.UpdateAvailable, "3.0");
    EXPECT_EQ(health.CheckedAt, Time(1min));
}

TEST_F(ManagedProviderTest, ReadsTheModelsOnceAndThenInTheBackground)
{
    auto const first = provider->Describe(context).value();
    EXPECT_EQ(first.Provider, "anthropic");
    EXPECT_TRUE(first.Capabilities.Approvals) << "the inner adapter's";
    EXPECT_EQ(first.Health.Version, "2.1.0");
    EXPECT_EQ(first.Health.TestedMaximum, "2.1.224");
    EXPECT_TRUE(first.Catalogue->Known);

    auto const turn = provider->Start(context, request); // until it is read, the tool is in use
    auto instance = testing::sampleProviderInstance("claude-desktop");
    instance.Models.push_back({ .ID = "model-b", .Label = "Model B" });
    inner->setInstance(instance);
    clock.advance(15min - 1s);
    EXPECT_EQ(describe(), "ready 1 ");
    clock.advance(1s);
    EXPECT_EQ(describe(), "ready 1  stale refreshing");
    while (describe() != "ready 2 ")
        ASSERT_TRUE(context.sleep(1ms));
    EXPECT_EQ(builds, 1);
}

TEST_F(ManagedProviderTest, KeepsTheModelsWhenTheToolCannotBeAsked)
{
    ASSERT_EQ(describe(), "ready 1 ");
    inner->setFailure("Describe", Error("secret detail"));
    EXPECT_TRUE(provider->RefreshCatalogue(context));
    EXPECT_EQ(describe(), "ready 1 discovery_failed stale");
    EXPECT_EQ(provider->lastSuccessfulRefresh(), clock.now());

    auto signedOut = readyStatus;
    signedOut.Authenticated = false;
    setup->set(signedOut);
    EXPECT_TRUE(provider->RefreshCatalogue(context));
    clock.advance(1h);
    EXPECT_EQ(describe(), "authentication-required 1 provider_not_ready stale") << "and starts no refresh";
}

TEST_F(ManagedProviderTest, ATurnDoesNotWaitUntilAReadyToolIsCheckedAgain)
{
    ASSERT_EQ(describe(), "ready 1 ");
    clock.advance(3s);
    setup->set({ .Installed = true });
    auto hanging = setup->hang();
    EXPECT_EQ(describe(), "ready 1 ");
    EXPECT_TRUE(provider->Start(context, request));
    hanging.unlock();
    while (describe() == "ready 1 ")
        ASSERT_TRUE(context.sleep(1ms));
    EXPECT_EQ(describe(), "authentication-required 1 provider_not_ready stale");
    EXPECT_EQ(errorText(provider->Start(context, request)), "managed desktop provider is not ready");
}

// On a busy computer even a tool that has just answered a turn can be too slow to say its version.
TEST_F(ManagedProviderTest, AReadyToolStaysReadyWhenACheckTakesTooLong)
{
    ASSERT_EQ(describe(), "ready 1 ");
    setup->set({ .Message = "late", .Unanswered = true });
    EXPECT_TRUE(provider->RefreshCatalogue(context));
    EXPECT_EQ(describe(), "ready 1 ");
    EXPECT_TRUE(provider->Start(context, request));

    setup->set({ .Installed = true });
    EXPECT_TRUE(provider->RefreshCatalogue(context));
    setup->set({ .Message = "late", .Unanswered = true });
    EXPECT_TRUE(provider->RefreshCatalogue(context));
    EXPECT_EQ(describe(), "unavailable 1 provider_not_ready stale") << "it was signed out before";
}

TEST_F(ManagedProviderTest, ReportsAToolThatDoesNotAnswerAndTriesAgain)
{
    auto broken = testing::sampleProviderInstance("claude-desktop");
    broken.Models = { { .ID = "nameless" } };
    inner->setInstance(broken);
    EXPECT_EQ(describe(), "unavailable 0 discovery_failed stale");
    inner->setInstance(testing::sampleProviderInstance("claude-desktop"));
    EXPECT_EQ(describe(), "ready 1 ");
}

TEST_F(ManagedProviderTest, AToolThatCouldNotStartIsStartedWithTheNextTurn)
{
    buildFailure = "cannot start";
    EXPECT_EQ(describe(), "unavailable 0 provider_start_failed stale");
    EXPECT_EQ(errorText(provider->Start(context, request)), "cannot start");
    buildFailure.clear();
    EXPECT_TRUE(provider->Start(context, request));
    EXPECT_EQ(describe(), "ready 1 ");
}

TEST_F(ManagedProviderTest, AToolThatHasEndedIsReplaced)
{
    ASSERT_TRUE(provider->Start(context, request));
    EXPECT_EQ(builds, 1);
    inner->usable = false;
    ASSERT_TRUE(provider->Start(context, request));
    EXPECT_EQ(builds, 2);
    EXPECT_THAT(inner->calls(), ElementsAre("Start", "Close", "Start"));
}

TEST_F(ManagedProviderTest, AToolThatLeavesAnInterruptUnansweredIsEndedWhenNoOtherConversationUsesIt)
{
    auto const begin = [&](std::string segment) {
        request.SegmentID = std::move(segment);
        return provider->Start(context, request).value();
    };
    auto const interrupt
        = [&](std::string_view segment) { return provider->Interrupt(context.withTimeout(10ms), segment); };
    auto const stopped = begin("segment-1");
    auto const other = begin("segment-2");
    EXPECT_TRUE(provider->Interrupt(context, "segment-1"));
    inner->answers = false;
    EXPECT_TRUE(interrupt("segment-1").error().is(Cause::DeadlineExceeded));
    EXPECT_TRUE(context.sleep(50ms));
    EXPECT_FALSE(hasEnded());
    // The first turn no longer counts, though its events haven't been read to the end.
    EXPECT_TRUE(interrupt("segment-2").error().is(Cause::DeadlineExceeded));
    auto const next = begin("segment-3"); // doesn't keep the tool either
    while (!hasEnded())
        ASSERT_TRUE(context.sleep(1ms));
}

TEST_F(ManagedProviderTest, AStartThatTheToolNeverReadsEndsWithItsContext)
{
    inner->readsInput = false;
    EXPECT_TRUE(provider->Start(context.withTimeout(500ms), request).error().is(Cause::DeadlineExceeded));
    while (!hasEnded())
        ASSERT_TRUE(context.sleep(1ms));
}

TEST_F(ManagedProviderTest, AToolThatNobodyUsesIsEndedAndKeepsItsModels)
{
    ASSERT_EQ(describe(), "ready 1 ");
    pass(5min);
    EXPECT_EQ(clock.waitForSleeper(), 1min);
    EXPECT_FALSE(hasEnded());
    pass(1min);
    while (!hasEnded())
        ASSERT_TRUE(context.sleep(1ms));
    inner->usable = false;

    // Looking at it doesn't start it.
    clock.advance(23h);
    EXPECT_EQ(describe(), "ready 1 ");
    EXPECT_TRUE(provider->RefreshCatalogue(context));
    EXPECT_EQ(describe(), "ready 1 ");
    EXPECT_EQ(errorText(provider->Interrupt(context, "segment-1")), errorText(inner->Interrupt(context, "segment-1")));
    EXPECT_EQ(builds, 1);

    ASSERT_TRUE(provider->Start(context, request));
    EXPECT_EQ(builds, 2);
}

TEST_F(ManagedProviderTest, AnEndedToolIsStartedForItsModelsWhenTheyCanHaveChanged)
{
    auto updated = readyStatus;
    updated.Version = "2.1.1";
    struct {
        char const* name;
        std::function<void()> change;
        ModelRefresh refresh;
    } const cases[] = {
        { "a day has passed", [&] { clock.advance(24h); }, ModelRefresh::IfOutdated },
        { "an update", [&] { setup->set(updated); }, ModelRefresh::IfOutdated },
        { "a sign-out",
            [&] {
                setup->set({ .Installed = true });
                EXPECT_TRUE(provider->RefreshCatalogue(context));
                setup->set(updated);
            },
            ModelRefresh::IfOutdated },
        { "a sign-in", [] {}, ModelRefresh::Always },
        { "the user, while another refresh looks for changes",
            [&] {
                int const before = builds;
                auto status = setup->hang();
                for (auto const kind : { ModelRefresh::IfOutdated, ModelRefresh::Always })
                    EXPECT_FALSE(provider->RefreshCatalogue(context.withTimeout(10ms), kind));
                status.unlock();
                while (builds == before)
                    ASSERT_TRUE(context.sleep(1ms));
                inner->usable = true; // for the next refresh, which may begin after this one has ended
            },
            ModelRefresh::IfOutdated },
    };
    ASSERT_EQ(describe(), "ready 1 ");
    for (auto const& [name, change, refresh] : cases) {
        SCOPED_TRACE(name);
        inner->usable = false;
        int const before = builds;
        auto const closes = std::ranges::count(inner->calls(), "Close");
        pass(6min);
        while (std::ranges::count(inner->calls(), "Close") == closes)
            ASSERT_TRUE(context.sleep(1ms));
        EXPECT_TRUE(provider->RefreshCatalogue(context));
        EXPECT_EQ(builds, before);
        change();
        EXPECT_TRUE(provider->RefreshCatalogue(context, refresh));
        EXPECT_EQ(builds, before + 1);
    }
}

TEST_F(ManagedProviderTest, AToolThatWaitsOrWorksIsNotEnded)
{
    inner->setScript([](FakeAdapter::Turn& turn) {
        turn.emit(EventKind::questionRequested, { .Question = QuestionEvent { "q1", "Which one?" } });
        if (turn.nextControl())
            turn.answer("Done");
    });
    {
        auto handle = provider->Start(context, request).value();
        pass(10h);
        EXPECT_EQ(clock.waitForSleeper(), 1min);
        EXPECT_FALSE(hasEnded()) << "a question waits for the user";
        EXPECT_TRUE(provider->ResolveQuestion(context, "segment-1", { "q1", "This" }));
        EXPECT_FALSE(testing::readAllEvents(handle.Events).empty());
    }
    inner->runsCommand = true;
    pass(10h);
    EXPECT_EQ(clock.waitForSleeper(), 1min);
    EXPECT_FALSE(hasEnded()) << "a server that the user wanted runs in the background";
    inner->runsCommand = false;
    pass(1min);
    while (!hasEnded())
        ASSERT_TRUE(context.sleep(1ms));
}

TEST_F(ManagedProviderTest, ATurnThatStartsWhileTheToolIsEndedGetsANewProcess)
{
    ASSERT_EQ(describe(), "ready 1 ");
    inner->usable = false;
    std::unique_lock ending(inner->ending);
    pass(6min);
    while (!inner->isAsked)
        ASSERT_TRUE(context.sleep(1ms));
    auto turn = std::async(std::launch::async, [&] { return provider->Start(context, request).has_value(); });
    EXPECT_EQ(turn.wait_for(50ms), std::future_status::timeout);
    ending.unlock();
    EXPECT_TRUE(turn.get());
    EXPECT_EQ(builds, 2);
    EXPECT_EQ(inner->calls().back(), "Start");
}

TEST_F(ManagedProviderTest, ListsDoNotWaitTwiceForAToolThatDoesNotAnswer)
{
    auto const hanging = setup->hang();
    auto const list = [&](Duration patience) {
        auto const instance = provider->Describe(context.withTimeout(patience)).value();
        return fmt::format(
            "{}: {}{}", instance.Health.State, instance.Health.Message, instance.Health.Late ? " (late)" : "");
    };
    EXPECT_EQ(list(50ms), "unavailable: Managed provider connection failed (late)");
    auto const start = SteadyClock::now();
    EXPECT_EQ(list(20s), "unavailable: Managed provider connection failed (late)");
    EXPECT_LT(SteadyClock::now() - start, 10s);
}

// A sign-in to Zelvik closes the providers, and makes new ones.
TEST_F(ManagedProviderTest, AToolIsNotCalledFaultyWhenItsProviderIsClosedWhileItAnswers)
{
    struct Starting final : FakeAdapter {
        Result<ProviderInstance> Describe(Context const& given) override
        {
            isAsked.close();
            (void)given.sleep(1h);
            auto instance = testing::sampleProviderInstance("claude-desktop");
            instance.Health = { .State = "unavailable", .Message = "Claude is unavailable" };
            return instance;
        }
        Queue<bool> isAsked { 0 }; // only closed
    };
    auto const tool = std::make_shared<Starting>();
    auto const closeWhile = [&](std::shared_ptr<managedProviderAdapter> const& closed, auto const& answering) {
        auto description = std::async(std::launch::async, [&] { return closed->Describe(context).value().Health; });
        answering();
        EXPECT_TRUE(closed->Close());
        return description;
    };
    {
        auto hanging = setup->hang();
        auto description = closeWhile(provider, [&] {
            while (setup->calls == 0)
                ASSERT_TRUE(context.sleep(1ms));
        });
        hanging.unlock();
        EXPECT_TRUE(description.get().Late);
    }
    ManagedProvider described { .base = provider->base(), .setup = setup, .build = [=] { return tool; } };
    auto const second = std::make_shared<managedProviderAdapter>(std::move(described), clock, silentLog());
    auto description = closeWhile(second, [&] { (void)tool->isAsked.pop(context); });
    EXPECT_TRUE(description.get().Late);
}

TEST_F(ManagedProviderTest, ManyCanWaitForAToolThatIsNotReady)
{
    setup->set({ .Installed = true });
    auto const describeOften = [&] {
        for (int i = 0; i < 500; ++i)
            EXPECT_EQ(provider->Describe(context).value().Health.State, "authentication-required");
    };
    std::vector<std::jthread> pages;
    for (int i = 0; i < 8; ++i)
        pages.emplace_back(describeOften);
}

TEST_F(ManagedProviderTest, APostureMeansTheSameForEveryTool)
{
    struct {
        char const* posture;
        char const* profile;
        std::vector<std::string> asked;
    } const cases[] = {
        { "ask", "chat", { "edit", "test", "push" } }, { "auto-accept-edits", "chat", { "test", "push" } },
        { "auto", "chat", { "push" } },
        { "auto", "automation", { "read", "edit", "test", "push" } }, // the code agent decides
    };
    inner->setScript([](FakeAdapter::Turn& turn) {
        ApprovalEvent const approvals[] = {
            { .RequestID = "read", .Action = "Read", .Paths = { "/w/a.txt" } },
            { .RequestID = "edit", .Action = "edit", .Paths = { "/w/a.txt" } },
            { .RequestID = "test", .Action = "Bash", .FullCommand = "npm test" },
            { .RequestID = "push", .Action = "Bash", .FullCommand = "git push origin main" },
        };
        for (auto const& approval : approvals)
            turn.emit(EventKind::approvalRequested, { .Approval = approval });
    });
    request.WorkingDirectory = "/w";
    for (auto const& [posture, profile, expected] : cases) {
        request.PermissionPosture = posture;
        request.Profile = profile;
        auto handle = provider->Start(context, request).value();
        std::vector<std::string> asked;
        for (auto const& event : testing::readAllEvents(handle.Events))
            asked.push_back(event.Data.Approval->RequestID);
        EXPECT_EQ(asked, expected) << posture << " " << profile;
    }
    EXPECT_THAT(inner->calls(), ::testing::Contains("ResolveApproval test allow once").Times(1));
}

TEST_F(ManagedProviderTest, WhatTheUserAllowsForTheSessionHoldsInTheWholeChat)
{
    request.PermissionPosture = "ask";
    request.WorkingDirectory = "/w";
    // Whether the user is asked in the next turn. Then that is the answer.
    auto const asks = [&](ApprovalEvent approval, char const* decision, char const* scope) {
        approval.RequestID = "request";
        inner->setScript(
            [=](FakeAdapter::Turn& turn) { turn.emit(EventKind::approvalRequested, { .Approval = approval }); });
        auto handle = provider->Start(context, request).value();
        bool const isAsked = !testing::readAllEvents(handle.Events).empty();
        if (isAsked)
            (void)provider->ResolveApproval(context, request.SegmentID, { approval.RequestID, decision, scope });
        return isAsked;
    };
    auto const command = [](char const* text) { return ApprovalEvent { .Action = "Bash", .Command = text }; };
    auto const edit = [](char const* path) { return ApprovalEvent { .Action = "Edit", .Paths = { path } }; };

    EXPECT_TRUE(asks(command("npm test"), "allow", "once"));
    EXPECT_TRUE(asks(command("npm test"), "deny", "session"));
    inner->setFailure("ResolveApproval", fail("The answer got lost").error());
    EXPECT_TRUE(asks(command("npm test"), "allow", "session"));
    inner->setFailure("ResolveApproval", {});
    EXPECT_TRUE(asks(command("npm test"), "allow", "session"));
    EXPECT_TRUE(asks(edit("/w/a"), "allow", "session"));

    request.SegmentID = "segment-2"; // as the user has chosen another model
    EXPECT_FALSE(asks(command("npm run lint"), "deny", "once"));
    EXPECT_FALSE(asks(edit("/w/b"), "deny", "once"));
    EXPECT_TRUE(asks(edit("/x/b"), "deny", "once"));
    EXPECT_TRUE(asks(command("npm test && docker ps"), "deny", "once"));
    for (auto const& never : { command("git push"), ApprovalEvent { .Action = "Network access" } }) {
        EXPECT_TRUE(asks(never, "allow", "session"));
        EXPECT_TRUE(asks(never, "allow", "session")) << never.Action << never.Command;
    }
    request.LogicalConversationID = "another chat";
    EXPECT_TRUE(asks(command("npm test"), "deny", "once"));
}

TEST_F(ManagedProviderTest, StartsNothingWhileTheToolIsNotReady)
{
    auto unverified = readyStatus;
    unverified.Verified = false;
    setup->set(unverified);
    EXPECT_EQ(describe(), "degraded 0 provider_not_ready stale");
    for (auto const& refused : { errorText(provider->Start(context, request)),
             errorText(provider->Resume(context, request)), errorText(provider->Stop(context, "segment-1")) })
        EXPECT_EQ(refused, "managed desktop provider is not ready");
    EXPECT_EQ(builds, 0);
}

TEST_F(ManagedProviderTest, ARefusedModelControlDoesNotStartTheTool)
{
    request.ReasoningEffort = "high";
    EXPECT_EQ(errorText(provider->Start(context, request)),
        "select a discovered model before setting reasoning effort or speed");
    EXPECT_EQ(setup->calls + builds, 0);

    ASSERT_EQ(describe(), "ready 1 ");
    request.ReasoningEffort.clear();
    request.ModelID = "default";
    EXPECT_TRUE(provider->Start(context, request));
    EXPECT_EQ(inner->requests().at(0).ModelID, "") << "the resolved request";
    request.ModelID = "gone";
    EXPECT_EQ(
        errorText(provider->Resume(context, request)), "selected model is no longer available; choose a replacement");
}

TEST_F(ManagedProviderTest, ARunningTurnCanBeControlledAfterTheSignInHasExpired)
{
    ASSERT_TRUE(provider->Start(context, request));
    setup->set({ .Installed = true });
    setup->calls = 0;
    EXPECT_TRUE(provider->Steer(context, "segment-1", "more"));
    EXPECT_TRUE(provider->ResolveApproval(context, "segment-1", { "a1", "allow" }));
    EXPECT_TRUE(provider->ResolveQuestion(context, "segment-1", { "q1", "Yes" }));
    EXPECT_TRUE(provider->Interrupt(context, "segment-1"));
    EXPECT_TRUE(provider->Stop(context, "segment-1"));
    EXPECT_EQ(setup->calls, 0);
    EXPECT_THAT(inner->calls(),
        ElementsAre("Start", "Steer more", "ResolveApproval a1 allow ", "ResolveQuestion q1 Yes", "Interrupt", "Stop"));
}

// A tool whose model list never arrives.
struct HangingAdapter final : FakeAdapter {
    Result<ProviderInstance> Describe(Context const& context) override
    {
        asked.tryPush(true);
        (void)context.sleep(1h);
        return fail(context.check().error());
    }
    Queue<bool> asked { 10 };
};

TEST(ManagedProviderRefresh, IsSharedAndEndsWhenTheProviderIsClosed)
{
    auto const context = Context::background().withTimeout(30s);
    auto const inner = std::make_shared<HangingAdapter>();
    managedProviderAdapter provider({ .base = testing::sampleProviderInstance(),
                                        .setup = std::make_shared<FakeSetup>(),
                                        .build = [&] { return inner; } },
        systemClock(), silentLog());

    // A client that leaves doesn't end the refresh.
    EXPECT_EQ(provider.Describe(Context::background().withTimeout(500ms))->Health.State, "unavailable");
    ASSERT_TRUE(inner->asked.pop(context));
    EXPECT_TRUE(provider.RefreshCatalogue(context.withTimeout(50ms)).error().is(Cause::DeadlineExceeded))
        << "waits for the refresh that runs";

    std::jthread const closing([&] { EXPECT_TRUE(provider.Close()); });
    auto const instance = provider.Describe(context);
    EXPECT_FALSE(instance && instance->Health.ready());
    EXPECT_FALSE(inner->asked.tryPop()) << "asked once";
}

TEST_F(ManagedProviderTest, CloseEndsTheToolAndWhatBelongsToIt)
{
    ASSERT_EQ(describe(), "ready 1 ");
    inner->setFailure("Close", Error("still busy"));
    EXPECT_EQ(errorText(provider->Close()), "still busy");
    EXPECT_EQ(extraCloses, 1);
    EXPECT_THAT(inner->calls(), ElementsAre("Close"));
    EXPECT_EQ(errorText(provider->RefreshCatalogue(context)), "managed provider is closed");
    EXPECT_EQ(errorText(provider->Start(context, request)), "managed provider is closed");

    auto const unused = makeProvider();
    EXPECT_TRUE(unused->Close());
    EXPECT_EQ(extraCloses, 2) << "also when the inner adapter was never built";
    EXPECT_EQ(errorText(unused->Describe(context)), "managed provider is closed");
}

} // namespace
} // namespace zelvik::providers
