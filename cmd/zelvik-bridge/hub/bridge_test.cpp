#include "hub/test_bridge.h"

#include "base/queue.h"
#include "base/text.h"
#include "hub/daemon.h"
#include "testing/fake_adapter.h"
#include "testing/recorded_log.h"

#include <future>
#include <gmock/gmock.h>

namespace zelvik {
namespace {

using namespace std::chrono_literals;

class BridgeTest : public testing::TestBridge {
protected:
    Context const timeout = Context::background().withTimeout(30s);
};

TEST_F(BridgeTest, ShutdownClosesProvidersFirstAndConcurrentCallsWait)
{
    struct SlowToClose : testing::FakeAdapter {
        Result<> Close() override
        {
            closing.tryPush(true);
            (void)release.pop(Context::background());
            return {};
        }
        Queue<bool> closing { 1 };
        Queue<bool> release { 1 };
    };
    auto const adapter = std::make_shared<SlowToClose>();
    ASSERT_TRUE(bridge.runtime.registry.Register(timeout, adapter));

    auto const shutDown = [&] { return std::async(std::launch::async, [&] { bridge.Shutdown(); }); };
    auto const first = shutDown();
    EXPECT_TRUE(adapter->closing.pop(timeout));
    auto const second = shutDown();
    EXPECT_EQ(second.wait_for(50ms), std::future_status::timeout);
    EXPECT_FALSE(bridge.untilStop().ended());

    adapter->release.close();
    second.wait();
    EXPECT_TRUE(bridge.untilStop().ended());
}

TEST_F(BridgeTest, TellsWhatWouldEndWithIt)
{
    api::RouteTable table;
    bridge.registerDaemonRoutes(table);
    auto const activity = [&] {
        http::Request request("GET", "/activity", "");
        http::RecordedReply reply;
        table.serve(request, reply);
        return std::string(text::trim(reply.body));
    };
    EXPECT_EQ(activity(), R"({"recording":false,"running":0,"terminals":0})");
    auto const run = bridge.generation.registry.registerGeneration("run-1", "codex", nullptr);
    EXPECT_EQ(activity(), R"({"recording":false,"running":1,"terminals":0})");
    run->finish();
    EXPECT_EQ(activity(), R"({"recording":false,"running":0,"terminals":0})");
}

TEST_F(BridgeTest, ThePortIsSavedOnceTheSettingsCanBe)
{
    Path const settings = home / "config.json";
    ASSERT_TRUE(makeFolder(settings, Access::Private)); // no file can replace it
    savePort(bridge, 4711);
    ASSERT_TRUE(std::filesystem::remove(settings));
    while (!readFile(settings) && timeout.sleep(10ms)) { }
    EXPECT_THAT(readFile(settings).value_or(""), ::testing::HasSubstr("\"bridge_port\": 4711"));
    bridge.close();
}

TEST_F(BridgeTest, BackgroundWorkEndsBeforeTheCacheAndTheLogClose)
{
    auto const readsCache = [&] { return bridge.foundation.cache->read(timeout, "SELECT id FROM docs").has_value(); };
    std::atomic<bool> cacheWasOpen = false;
    ASSERT_TRUE(bridge.tasks.start("slow to end", [&](Context const& context) {
        (void)context.sleep(30s);
        (void)timeout.sleep(50ms); // long enough to detect a close() that doesn't wait
        cacheWasOpen = readsCache();
        bridge.diagnostics("work_ended");
    }));

    bridge.Shutdown();
    bridge.close();
    bridge.diagnostics("too_late");
    EXPECT_TRUE(cacheWasOpen);
    EXPECT_FALSE(readsCache());
    EXPECT_TRUE(readFile(bridge.foundation.diagnostics->path()).value().ends_with(" work_ended\n"));
}

TEST(DataFolderLock, BlamesAnotherDaemonOnlyIfThereIsOne)
{
    testing::TemporaryHome const home;
    testing::RecordedLog log;
    DataFolderLock lock;
    Tasks tasks { Context::background(), log };
    EXPECT_FALSE(lock.acquire(home / "missing", tasks, log));
    EXPECT_THAT(log.take(), ::testing::ElementsAre(::testing::HasSubstr("have left, because open ")));
}

} // namespace
} // namespace zelvik
