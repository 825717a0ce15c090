#include "llmserver/manager.h"

#include "base/log.h"
#include "base/text.h"
#include "llmserver/chat_client.h"
#include "net/http_client.h"
#include "platform/child_process.h"
#include "testing/environment_variable.h"
#include "testing/fake_model.h"
#include "testing/script.h"
#include "testing/temporary_home.h"
#include "testing/test_clock.h"

#include <future>
#include <gmock/gmock.h>
#include <thread>

namespace zelvik::llmserver {
namespace {

using namespace std::chrono_literals;
using testing::FakeModel;

struct RawLog final : Log {
    void write(std::string_view) override { }
    void writeRaw(std::string_view bytes) override { size += bytes.size(); }
    std::atomic<std::size_t> size = 0;
};

Installed installed(FakeModel const& model)
{
    return { .ID = model.path().stem(), .ModelPath = model.path() };
}

class ManagerTest : public ::testing::Test {
protected:
    Result<Endpoint> ensure(FakeModel const& fake, serverMode mode = serverMode::Chat, Engine engine = Engine::Cpu)
    {
        return manager.ensureRunning(context, installed(fake), engine, mode);
    }

    std::future<Result<Endpoint>> ensureInBackground(FakeModel const& fake)
    {
        return std::async(std::launch::async, [&] { return ensure(fake); });
    }

    // Runs one sweep for each minute, and waits until the last has finished.
    void passMinutes(int minutes)
    {
        for (int i = 0; i < minutes; ++i) {
            ASSERT_EQ(clock.waitForSleeper(), 60s);
            clock.advance(60s);
        }
        ASSERT_EQ(clock.waitForSleeper(), 60s);
    }

    testing::TemporaryHome const home;
    testing::EnvironmentVariable const path { "PATH", home.path() };
    testing::EnvironmentVariable const engines { "LLAMA_DIR", testing::fakeEnginesFolder() };
    testing::EnvironmentVariable const slots { "LLAMA_ARG_N_PARALLEL", "" };
    Context const context = Context::background();
    FakeModel const model { home / "chat.gguf" };
    testing::TestClock clock;
    RawLog log;
    Tasks tasks { context, log };
    Manager manager { binaryResolver(), 4096, tasks, log, clock };
};

TEST_F(ManagerTest, ConcurrentCallersShareOneServerOnceItIsHealthy)
{
    FakeModel const slow(home / "slow.gguf", { .loadMs = 100 });
    auto other = ensureInBackground(slow);
    auto const endpoint = ensure(slow).value();
    EXPECT_EQ(http::send(context, { .url = endpoint.BaseURL + "/health" }).value().status, 200);
    EXPECT_EQ(other.get().value().BaseURL, endpoint.BaseURL);
    ASSERT_EQ(slow.starts().size(), 1u);
    EXPECT_EQ(endpoint.ModelID, "slow");
}

TEST_F(ManagerTest, OtherUsersCannotFindTheServersPath)
{
    auto const endpoint = ensure(model).value();
    auto const start = model.starts().at(0);
    auto const root = fmt::format("http://127.0.0.1:{}", start.port);
    ASSERT_TRUE(endpoint.BaseURL.starts_with(root + "/"));
    auto const secret = endpoint.BaseURL.substr(root.size() + 1);
    EXPECT_GE(secret.size(), 32u);
    EXPECT_FALSE(text::join(start.arguments, " ").contains(secret)) << "every user can read a command line";
    EXPECT_EQ(http::send(context, { .url = root + "/health" }).value().status, 404);
    manager.StopAll();
    EXPECT_FALSE(ensure(model).value().BaseURL.ends_with(secret));
}

TEST_F(ManagerTest, AnOlderServerIsUsedWithoutASecretPath)
{
    testing::addProgram(home / "old/cpu/llama-server",
        fmt::format("exec /usr/bin/env -u LLAMA_ARG_API_PREFIX {}/cpu/llama-server \"$@\"",
            testing::fakeEnginesFolder().native()));
    testing::EnvironmentVariable const old("LLAMA_DIR", home / "old");
    Manager withOldServer(binaryResolver(), 4096, tasks, log, clock);
    FakeModel const careless(home / "careless.gguf", { .answersAnyGet = true });
    for (auto const* used : { &model, &careless }) {
        auto const endpoint
            = withOldServer.ensureRunning(context, installed(*used), Engine::Cpu, serverMode::Chat).value();
        EXPECT_EQ(endpoint.BaseURL, fmt::format("http://127.0.0.1:{}", used->starts().at(0).port));
        EXPECT_EQ(postLLM(context, endpoint.BaseURL, "{}").value().status, 200);
    }
}

TEST_F(ManagerTest, ArgumentsFollowModeEngineAndProjector)
{
    struct Case {
        serverMode mode;
        Engine engine;
        Path projector;
        std::string_view rest;
    };
    Case const cases[] = {
        { serverMode::Chat, Engine::Cpu, "", "--jinja" },
        { serverMode::Chat, Engine::Vulkan, "/p.gguf", "--jinja -ngl 99 -fa on --mmproj /p.gguf" },
        { serverMode::Embedding, Engine::Cpu, "/p.gguf", "--embedding --pooling mean --mmproj /p.gguf" },
    };
    for (auto const& [mode, engine, projector, rest] : cases) {
        auto record = installed(model);
        record.MmprojPath = projector;
        record.Pooling = "mean";
        ASSERT_TRUE(manager.ensureRunning(context, record, engine, mode));
        auto const start = model.starts().back();
        EXPECT_EQ(text::join(start.arguments, " "),
            fmt::format("-m {} --host 127.0.0.1 --port {} --no-webui --ctx-size 4096 {}", model.path().string(),
                start.port, rest));
    }
    EXPECT_EQ(model.runningServers(), 2) << "the other engine replaces the chat server";
}

TEST_F(ManagerTest, TheUserCanOverrideTheServersEnvironment)
{
    ASSERT_TRUE(ensure(model));
    std::map<std::string, std::string> const expected {
        { "LLAMA_ARG_BATCH", "512" },
        { "LLAMA_ARG_CACHE_RAM", "0" },
        { "LLAMA_ARG_CORS_ORIGINS", "localhost" },
        { "LLAMA_ARG_CTX_CHECKPOINTS", "4" },
        { "LLAMA_ARG_N_PARALLEL", "1" },
        { "LLAMA_ARG_THREADS", std::to_string(std::max(1U, std::thread::hardware_concurrency() / 2)) },
    };
    auto variables = model.starts().back().environment;
    EXPECT_EQ(variables.erase("LLAMA_ARG_API_PREFIX"), 1u);
    std::erase_if(variables, [](auto const& variable) { return !variable.first.starts_with("LLAMA_ARG_"); });
    EXPECT_EQ(variables, expected);
    manager.StopAll();
    testing::EnvironmentVariable const moreSlots("LLAMA_ARG_N_PARALLEL", "3");
    ASSERT_TRUE(ensure(model));
    EXPECT_EQ(model.starts().back().environment["LLAMA_ARG_N_PARALLEL"], "3");
}

TEST_F(ManagerTest, ChatAndEmbeddingAreSeparateServers)
{
    EXPECT_FALSE(manager.IsWarm("chat"));
    auto const chat = ensure(model).value();
    EXPECT_NE(ensure(model, serverMode::Embedding).value().BaseURL, chat.BaseURL);
    EXPECT_FALSE(manager.IsWarm("other"));

    manager.StopEmbedding();
    EXPECT_EQ(model.runningServers(), 1);
    EXPECT_EQ(ensure(model).value().BaseURL, chat.BaseURL);
    EXPECT_TRUE(manager.IsWarm("chat"));

    manager.StopAll();
    EXPECT_EQ(model.runningServers(), 0);
    EXPECT_FALSE(manager.IsWarm("chat"));
}

TEST_F(ManagerTest, AChatServerReplacesTheServersThatNobodyUses)
{
    FakeModel const tried(home / "tried.gguf"), vectors(home / "vectors.gguf"), busy(home / "busy.gguf");
    auto const inUse = ensure(busy).value();
    ASSERT_TRUE(ensure(tried));
    ASSERT_TRUE(ensure(vectors, serverMode::Embedding));
    EXPECT_EQ(tried.runningServers(), 1) << "only a chat server takes the place of others";
    ASSERT_TRUE(ensure(model));
    EXPECT_EQ(tried.runningServers() + vectors.runningServers(), 0);
    EXPECT_EQ(model.runningServers() + busy.runningServers(), 2);
}

TEST_F(ManagerTest, AModelThatWasReplacedUnderItsNameGetsItsOwnServer)
{
    auto const first = ensure(model).value();
    FakeModel const successor(model.path(), { .loadMs = 1 });
    auto const second = ensure(model).value();
    EXPECT_NE(first.BaseURL, second.BaseURL);
    EXPECT_EQ(model.runningServers(), 1);

    FakeModel const elsewhere(home / "other/chat.gguf", { .loadMs = 1 });
    EXPECT_NE(ensure(elsewhere).value().BaseURL, second.BaseURL);
    EXPECT_EQ(model.runningServers(), 0);
}

TEST_F(ManagerTest, StoppingCancelsAStartInProgressAndThoseThatWaitForIt)
{
    FakeModel const stuck(home / "stuck.gguf", { .neverReady = true });
    auto starting = ensureInBackground(stuck);
    ASSERT_TRUE(stuck.waitForStarts(1));
    auto waiting = ensureInBackground(stuck);
    manager.StopEmbedding();
    EXPECT_EQ(stuck.runningServers(), 1);
    do
        manager.StopAll();
    while (waiting.wait_for(1ms) != std::future_status::ready); // it may not have begun to wait
    EXPECT_TRUE(starting.get().error().is(errServerStopped));
    EXPECT_TRUE(waiting.get().error().is(errServerStopped));
    EXPECT_EQ(stuck.runningServers(), 0);
    EXPECT_TRUE(ensure(model));
}

TEST_F(ManagerTest, TheServerOfADeletedModelEndsWithinAMinuteUnlessItIsInUse)
{
    auto inUse = ensure(model).value();
    ASSERT_TRUE(std::filesystem::remove(model.path()));
    passMinutes(1);
    EXPECT_EQ(ensure(model).value().BaseURL, inUse.BaseURL);
    inUse = {};
    passMinutes(1);
    EXPECT_EQ(model.runningServers(), 0);
}

TEST_F(ManagerTest, AServerThatIsNoLongerWantedEndsAfterItsAnswer)
{
    FakeModel const slow(home / "slow.gguf", { .readyWhenFile = home / "ready" });
    auto starting = ensureInBackground(slow);
    ASSERT_TRUE(slow.waitForStarts(1));
    auto inUse = ensure(model, serverMode::Embedding).value();
    manager.KeepWarm(1h);
    manager.stopWhenUnused([](auto const&) { return true; });
    ASSERT_TRUE(createFile(home / "ready", "", Access::Private));
    auto alsoInUse = starting.get().value();
    passMinutes(1);
    EXPECT_EQ(slow.runningServers() + model.runningServers(), 2);
    inUse = alsoInUse = {};
    passMinutes(1);
    EXPECT_EQ(slow.runningServers() + model.runningServers(), 0);
}

TEST_F(ManagerTest, ADeadServerIsReplaced)
{
    ASSERT_TRUE(ensure(model));
    ASSERT_TRUE(killProcessTree(model.starts()[0].processId));
    EXPECT_FALSE(manager.IsWarm("chat"));
    ASSERT_TRUE(ensure(model));
    EXPECT_EQ(model.starts().size(), 2u);
    EXPECT_EQ(model.runningServers(), 1);
}

TEST_F(ManagerTest, AnExitDuringTheStartIsReportedWithTheEndOfTheErrorOutput)
{
    std::string const failed = "llama-server failed to become healthy: process exited before becoming ready";
    auto const tail = fmt::format("{:y>8192}", "bad magic\n");
    FakeModel const bad(home / "bad.gguf", { .errorOutput = std::string(100'000, 'x') + tail, .exitStatus = 1 });
    EXPECT_EQ(ensure(bad).error().text(), fmt::format("{}: exit status 1; last stderr: {}", failed, text::trim(tail)));
    EXPECT_EQ(log.size, 100'000 + tail.size());

    EXPECT_EQ(ensure(FakeModel(home / "quiet.gguf", { .exitStatus = 0 })).error().text(), failed);
    EXPECT_TRUE(ensure(model));
}

TEST_F(ManagerTest, AMissingProgramIsRecognisable)
{
    Manager without({ "llama-server", { home.path() } }, 0, tasks, log);
    auto const error = without.EnsureRunning(context, installed(model), Engine::Cuda).error();
    EXPECT_TRUE(error.is(ErrBinaryNotFound));
    EXPECT_THAT(error.text(), ::testing::StartsWith("locate binary for engine cuda: llama-server not found in ["));
}

TEST_F(ManagerTest, AServerThatNeverGetsReadyIsKilledAfter90SecondsAndBlocksNoOtherServer)
{
    auto const inUse = ensure(model).value();
    FakeModel const stuck(home / "stuck.gguf", { .neverReady = true });
    auto starting = ensureInBackground(stuck);
    ASSERT_TRUE(stuck.waitForStarts(1));

    EXPECT_TRUE(ensure(model));
    EXPECT_FALSE(manager.IsWarm("stuck"));
    auto const waiting = manager.EnsureRunning(context.withTimeout(20ms), installed(stuck), Engine::Cpu);
    EXPECT_TRUE(waiting.error().is(Cause::DeadlineExceeded));

    do
        clock.advance(90s);
    while (starting.wait_for(1s) != std::future_status::ready);
    EXPECT_EQ(starting.get().error().text(), "llama-server failed to become healthy: context deadline exceeded");
    EXPECT_EQ(stuck.starts().size(), 1u);
    EXPECT_EQ(stuck.runningServers(), 0);
}

TEST_F(ManagerTest, AChatDoesNotWaitUntilAnEmbeddingModelIsLoaded)
{
    FakeModel const stuck(home / "stuck.gguf", { .neverReady = true });
    auto searching = std::async(std::launch::async, [&] { return ensure(stuck, serverMode::Embedding); });
    ASSERT_TRUE(stuck.waitForStarts(1));
    EXPECT_TRUE(ensure(model));
    EXPECT_EQ(stuck.runningServers(), 1);
    manager.StopEmbedding();
    EXPECT_TRUE(searching.get().error().is(errServerStopped));
}

TEST_F(ManagerTest, TheContextLimitsTheStartButNotTheServer)
{
    Cancellation request(context);
    auto const inUse = manager.EnsureRunning(request.context(), installed(model), Engine::Cpu);
    ASSERT_TRUE(inUse);

    FakeModel const stuck(home / "stuck.gguf", { .neverReady = true });
    auto starting = std::async([&] { return manager.EnsureRunning(request.context(), installed(stuck), Engine::Cpu); });
    EXPECT_TRUE(stuck.waitForStarts(1));
    request.cancel();
    EXPECT_TRUE(starting.get().error().is(Cause::Cancelled));
    EXPECT_EQ(stuck.runningServers(), 0);
    EXPECT_TRUE(manager.IsWarm("chat"));
}

TEST_F(ManagerTest, AServerIsStoppedMoreThanFiveMinutesAfterItsLastUse)
{
    ASSERT_TRUE(ensure(model));
    passMinutes(5);
    ASSERT_TRUE(ensure(model));
    passMinutes(5);
    manager.Touch("chat");
    passMinutes(5);
    EXPECT_EQ(model.starts().size(), 1u);
    EXPECT_EQ(model.runningServers(), 1);
    passMinutes(1);
    EXPECT_EQ(model.runningServers(), 0);
}

TEST_F(ManagerTest, AServerInUseIsNotIdleAndReleasingItCountsAsAUse)
{
    auto first = ensure(model).value();
    auto second = ensure(model).value();
    passMinutes(10);
    first = {};
    passMinutes(10);
    second = {};
    passMinutes(5);
    EXPECT_EQ(model.runningServers(), 1);
    passMinutes(1);
    EXPECT_EQ(model.runningServers(), 0);
}

TEST_F(ManagerTest, AKeepWarmWindowSuspendsTheSweepUntilItIsReplaced)
{
    ASSERT_TRUE(ensure(model));
    manager.KeepWarm(4h);
    passMinutes(30);
    EXPECT_EQ(model.runningServers(), 1);
    manager.KeepWarm(0s);
    passMinutes(1);
    EXPECT_EQ(model.runningServers(), 0);
}

TEST_F(ManagerTest, ShutdownAbortsAStartAndRefusesLaterOnes)
{
    auto const inUse = ensure(model).value();
    FakeModel const stuck(home / "stuck.gguf", { .neverReady = true });
    auto starting = ensureInBackground(stuck);
    auto waiting = ensureInBackground(stuck);
    EXPECT_TRUE(stuck.waitForStarts(1));

    manager.Shutdown();
    EXPECT_EQ(stuck.runningServers() + model.runningServers(), 0);
    EXPECT_TRUE(starting.get().error().is(errShuttingDown));
    EXPECT_TRUE(waiting.get().error().is(errShuttingDown));
    EXPECT_TRUE(ensure(model).error().is(errShuttingDown));
    EXPECT_EQ(stuck.starts().size() + model.starts().size(), 2u);
    manager.Shutdown();
}

} // namespace
} // namespace zelvik::llmserver
