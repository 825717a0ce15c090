#include "runs/registry.h"

#include "runs/test_runs.h"

#include <future>

namespace zelvik::runs {
namespace {

using ::testing::ElementsAre;
using namespace std::chrono_literals;

using RegistryTest = TestRuns;

TEST_F(RegistryTest, AllowsOneRunningRunInACheckout)
{
    auto const start = [&](std::string id, std::string location, Path const& workspace) {
        return runs.codeAgents().putUnlessCheckoutBusy(
            makeRun({ .ID = std::move(id), .Workspace = workspace, .State = RunState::running, .Location = location }));
    };
    std::filesystem::create_symlink(source, home / "link");
    std::filesystem::create_directories(source / "packages/web");
    EXPECT_TRUE(start("run-1", "checkout", source));
    EXPECT_FALSE(start("run-2", "checkout", home / "SOURCE/"));
    EXPECT_FALSE(start("run-3", "checkout", home / "link"));
    EXPECT_FALSE(start("run-3", "checkout", home / "link/packages/web/")) << "a subfolder";
    EXPECT_TRUE(start("run-4", "worktree", source));
    EXPECT_TRUE(start("run-5", "checkout", home / "other"));
    EXPECT_EQ(runs.codeAgents().get("run-2"), nullptr);

    runs.codeAgents().get("run-1")->change([](RunRecord& record) { record.State = RunState::done; });
    EXPECT_TRUE(start("run-2", "checkout", source));
}

TEST_F(RegistryTest, ListsTheNewestFirstWithoutWaitingForARequest)
{
    for (int number = 1; number <= 2; ++number)
        runs.codeAgents().put(makeRun(
            { .ID = fmt::format("run-{}", number), .State = RunState::done, .StartedAt = clock.now() + number * 1s }));
    // A promotion holds the lifecycle lock while it uses the network.
    auto const lock = runs.codeAgents().get("run-1")->lockLifecycle().value();
    std::vector<std::string> ids;
    for (auto const& record : runs.codeAgents().list())
        ids.push_back(record.ID);
    EXPECT_THAT(ids, ElementsAre("run-2", "run-1"));
}

TEST_F(RegistryTest, TheLifecycleLockMayBeReleasedByAnotherThread)
{
    auto run = makeRun({ .ID = "run-1", .State = RunState::done });
    auto claimed = run->tryLockResume().value();
    ASSERT_TRUE(claimed);
    EXPECT_TRUE(run->lockLifecycle(forever.withTimeout(1ms)).error().is(Cause::DeadlineExceeded));
    run->change([](RunRecord& record) { record.State = RunState::running; });

    auto waiting = std::async(std::launch::async, [run] { return run->tryLockResume(); });
    std::thread([lock = std::move(claimed)]() mutable { lock.reset(); }).join();
    EXPECT_FALSE(waiting.get().value()) << "it is running by now";
    EXPECT_TRUE(run->lockLifecycle(forever.withTimeout(60s))) << "the refused claim has released the lock";
}

TEST_F(RegistryTest, StopsARunningRunOnce)
{
    int cancelled = 0;
    auto const run = makeRun({ .ID = "run-1", .State = RunState::running }, [&] { ++cancelled; });
    EXPECT_TRUE(runs.stopCodeAgentRun(*run));
    run->change([](RunRecord& record) { record.State = RunState::stopped; });
    EXPECT_FALSE(runs.stopCodeAgentRun(*run));
    EXPECT_EQ(cancelled, 1);
    EXPECT_THAT(denied, ElementsAre("run-1"));
}

TEST_F(RegistryTest, ReleasesCredentialsOnlyOfTheSameGeneration)
{
    auto const install = [&](RunCredentials& credentials, std::string const& name) {
        return credentials.installCredentialState(
            launch::SubscriptionEnvironment("CODEX_HOME=x", TemporaryPath::createFile(home / name, "").value()),
            { .BaseURL = "https://a", .Model = "m", .APIKey = "k" }, {});
    };
    RunCredentials credentials;
    credentials.releaseCredentialState(0);
    auto const first = install(credentials, "first");
    auto const second = install(credentials, "second");
    EXPECT_FALSE(std::filesystem::exists(home / "first")) << "replaced";

    credentials.releaseCredentialState(first);
    EXPECT_EQ(credentials.current().openRouter.APIKey, "k");
    EXPECT_TRUE(std::filesystem::exists(home / "second"));

    credentials.releaseCredentialState(second);
    credentials.releaseCredentialState(second);
    EXPECT_EQ(credentials.current().openRouter.APIKey, "");
    EXPECT_EQ(credentials.current().openRouter.Model, "m");
    EXPECT_THAT(credentials.current().subscriptionEnv, ElementsAre());
    EXPECT_FALSE(std::filesystem::exists(home / "second"));
    EXPECT_EQ(credentials.currentCredentialGeneration(), second);
}

} // namespace
} // namespace zelvik::runs
