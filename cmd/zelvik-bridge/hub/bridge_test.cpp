#include "hub/bridge.h"

#include "base/queue.h"
#include "testing/temporary_home.h"

#include <future>
#include <gtest/gtest.h>

namespace zelvik {
namespace {

using namespace std::chrono_literals;

class BridgeTest : public ::testing::Test {
protected:
    testing::TemporaryHome const home_;
    ConsoleLog log_;
    Bridge bridge_ { Foundation {
        .runtime = "desktop",
        .log = log_,
        .config = std::make_unique<ConfigStore>(home_ / "config.json", Config { .local_data_dir = home_.path() }),
        .diagnostics = newBridgeDiagnosticLog(home_.path(), "daemon").value(),
        .device = LoadDeviceState(home_.path()).value(),
        .cache = OpenDB(home_ / "cache.db").value(),
    } };
    Context const patience_ = Context::background().withTimeout(30s);
};

TEST_F(BridgeTest, ProvidersEndBeforeThePortClosesAndASecondShutdownWaitsForThem)
{
    struct SlowToClose : Adapter {
        Result<ProviderInstance> Describe(Context const&) override { return ProviderInstance { .ID = "slow" }; }
        Result<> Close() override
        {
            closing.tryPush(true);
            (void)mayEnd.pop(Context::background());
            return {};
        }
        Queue<bool> closing { 1 };
        Queue<bool> mayEnd { 1 };
    };
    auto const adapter = std::make_shared<SlowToClose>();
    ASSERT_TRUE(bridge_.AIRuntimeRegistry.Register(patience_, adapter));

    auto const shutDown = [&] { return std::async(std::launch::async, [&] { bridge_.Shutdown(); }); };
    auto const first = shutDown();
    EXPECT_TRUE(adapter->closing.pop(patience_));
    auto const second = shutDown();
    EXPECT_EQ(second.wait_for(50ms), std::future_status::timeout);
    EXPECT_FALSE(bridge_.untilStop().ended());

    adapter->mayEnd.close();
    second.wait();
    EXPECT_TRUE(bridge_.untilStop().ended());
}

TEST_F(BridgeTest, BackgroundWorkEndsBeforeTheCacheAndTheLogClose)
{
    auto const readsCache
        = [&] { return bridge_.foundation.cache->read(patience_, "SELECT id FROM docs").has_value(); };
    std::atomic<bool> cacheWasOpen = false;
    ASSERT_TRUE(bridge_.tasks.start("slow to end", [&](Context const& context) {
        (void)context.sleep(30s);
        (void)patience_.sleep(50ms); // time enough for a close() that doesn't wait
        cacheWasOpen = readsCache();
        bridge_.diagnostics("work_ended");
    }));

    bridge_.Shutdown();
    bridge_.close();
    bridge_.diagnostics("too_late");
    EXPECT_TRUE(cacheWasOpen);
    EXPECT_FALSE(readsCache());
    EXPECT_TRUE(readFile(bridge_.foundation.diagnostics->path()).value().ends_with(" work_ended\n"));
}

} // namespace
} // namespace zelvik
