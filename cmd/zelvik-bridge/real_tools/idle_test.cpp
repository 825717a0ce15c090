// The process of a real tool is ended when nobody uses it, and a conversation goes on in the next one.

#include "platform/child_process.h"
#include "providers/tool_providers.h"
#include "testing/fake_adapter.h"
#include "testing/model_api/scripted_model.h"
#include "testing/real_tools/tool_home.h"
#include "testing/recorded_log.h"
#include "testing/temporary_home.h"

#include <csignal>
#include <fmt/ranges.h>
#include <gmock/gmock.h>

namespace zelvik {
namespace {

using namespace std::chrono_literals;
using airuntimeprotocol::SessionHandle;
using providers::managedProviderAdapter;
using ::testing::Contains;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

// The tools need real time, but nobody has to wait for the idle minutes.
class SkippingClock final : public Clock {
public:
    Time now() const override { return systemClock().now() + skipped_.load(); }
    SteadyTime steadyNow() const override { return systemClock().steadyNow() + skipped_.load(); }
    Result<> sleep(Context const& context, Duration duration) override
    {
        auto const end = steadyNow() + duration;
        while (steadyNow() < end)
            TRY(context.sleep(std::min<Duration>(10ms, end - steadyNow())));
        return {};
    }
    void skip(Duration duration) { skipped_ = skipped_.load() + duration; }

private:
    std::atomic<Duration> skipped_ {};
};

struct IdleToolTest : ::testing::Test {
    IdleToolTest()
    {
        services.createFolders().value();
        std::filesystem::copy(home / ".local/share/opencode", services.root / "opencode/data/opencode");
        request.PermissionPosture = "auto";
    }

    ~IdleToolTest() override
    {
        lifetime.cancel();
        if (provider) {
            EXPECT_TRUE(provider->Close());
        }
        tasks.join(100s);
        EXPECT_TRUE(waitUntil([&] { return processes().empty(); })) << fmt::format("{}", fmt::join(processes(), "\n"));
    }

    launch::Environment environment() const
    {
        auto entries = testing::prepareToolHome(home.path(), temporary.path(), model.url());
        entries.push_back("ZELVIK_CLAUDE_HELPER_DIR=" ZELVIK_CLAUDE_HELPER);
        return launch::Environment(entries);
    }

    void start(std::string const& tool)
    {
        provider = tool == "claude" ? newManagedClaudeProvider(services)
            : tool == "codex"       ? newManagedCodexProvider(services)
                                    : newManagedOpenCodeProvider(services);
        ASSERT_TRUE(waitUntil([&] { return provider->Describe(context).value().Health.ready(); }))
            << provider->Describe(context).value().Health.Message;
    }

    // Allows whatever the tool asks for. Returns the answer's events.
    std::vector<std::string> ask(std::string const& input)
    {
        request.Input = input;
        auto handle
            = request.ResumeCursor.empty() ? provider->Start(context, request) : provider->Resume(context, request);
        if (!handle)
            return { handle.error().text() };
        request.ResumeCursor = handle->NativeSessionRef;
        std::vector<airuntimeprotocol::EventEnvelope> events;
        while (auto event = handle->Events.next(context)) {
            if (event->Kind == airuntimeprotocol::EventKind::approvalRequested) {
                EXPECT_TRUE(provider->ResolveApproval(
                    context, request.SegmentID, { event->Data.Approval->RequestID, "allow", "once" }));
            }
            events.push_back(*std::move(event));
        }
        return testing::outline(events);
    }

    // The command lines of the tool, of its helpers and of the commands that it runs.
    std::vector<std::string> processes() const { return testing::processesWithHome(home.path()); }

    static bool waitUntil(std::function<bool()> const& condition)
    {
        auto const limit = Context::background().withTimeout(600s);
        while (!condition()) {
            if (!limit.sleep(20ms))
                return false;
        }
        return true;
    }

    Context const context = Context::background().withTimeout(20min);
    testing::TemporaryHome home;
    testing::TemporaryHome temporary;
    testing::ScriptedModel model;
    SkippingClock clock;
    ConfigStore config { home / "config.json", { .local_data_dir = (home / "data").string() } };
    testing::RecordedLog log;
    launch::ToolLauncher launcher { log, environment() };
    builder::ToolNonces nonces;
    Cancellation lifetime { Context::background() };
    Tasks tasks { lifetime.context(), log };
    providers::ToolServices services { config, "desktop:install-1", launcher, nonces, lifetime.context(), tasks, log,
        log, clock };
    airuntimeprotocol::ExecutionRequest request = testing::sampleExecutionRequest();
    std::shared_ptr<managedProviderAdapter> provider;
};

struct IdleTool : IdleToolTest, ::testing::WithParamInterface<std::string> { };
auto const nameOf = [](auto const& info) { return info.param; };
INSTANTIATE_TEST_SUITE_P(, IdleTool, ::testing::Values("claude", "codex", "opencode"), nameOf);

TEST_P(IdleTool, ContinuesItsConversationInANewProcess)
{
    start(GetParam());
    model.script({ testing::say("It needs descaling."), testing::say("With vinegar.") });
    EXPECT_THAT(ask("Why is the kettle slow?"), Contains("message.completed It needs descaling."));
    EXPECT_THAT(processes(), Not(IsEmpty()));

    // In six minutes the tool has long saved its answer.
    EXPECT_TRUE(waitUntil([&] { return testing::isSaved(home.path(), "It needs descaling."); }));
    clock.skip(6min);
    EXPECT_TRUE(waitUntil([&] { return processes().empty(); })) << fmt::format("{}", fmt::join(processes(), "\n"));
    auto const instance = provider->Describe(context).value();
    EXPECT_TRUE(instance.Health.ready());
    EXPECT_THAT(instance.Models, Not(IsEmpty()));

    EXPECT_THAT(ask("How?"), Contains("message.completed With vinegar."))
        << fmt::format("{}", fmt::join(log.take(), "\n"));
    ASSERT_EQ(model.requests().size(), 2u);
    EXPECT_THAT(json::encode(model.requests()[1].body), HasSubstr("It needs descaling."));
}

using IdleCodex = IdleToolTest;

TEST_F(IdleCodex, KeepsTheServerThatTheUserWanted)
{
    auto const runs = [&] { return std::ranges::count(processes(), "sleep 1234") > 0; };
    start("codex");
    model.script({ testing::runCommandOutsideSandbox("sleep 1234"), testing::say("It runs.") });
    EXPECT_THAT(ask("Start the server"), Contains("message.completed It runs."));
    ASSERT_TRUE(runs());

    clock.skip(1h);
    (void)context.sleep(2s); // the provider looks whether the tool is idle
    EXPECT_TRUE(runs());
    for (auto const& process : ownProcesses()) {
        if (environmentOf(process.id, "HOME") == home.path()
            && argumentsOf(process.id) == std::vector<std::string> { "sleep", "1234" })
            ::kill(process.id, SIGTERM);
    }
    clock.skip(2min);
    EXPECT_TRUE(waitUntil([&] { return processes().empty(); })) << fmt::format("{}", fmt::join(processes(), "\n"));
}

} // namespace
} // namespace zelvik
