#include "runtime/adapter_registry.h"

#include "base/log.h"

#include <gtest/gtest.h>

namespace zelvik::runtime {
namespace {

using namespace std::chrono_literals;

struct FakeAdapter : Adapter {
    explicit FakeAdapter(std::string id)
        : name(std::move(id))
    {
    }

    Result<ProviderInstance> Describe(Context const& context) override
    {
        if (blocks)
            TRY(context.sleep(1h));
        if (!failure.empty())
            return fail(Error(failure));
        return ProviderInstance { .ID = name, .Health = { .State = "ready" } };
    }
    Result<> Close() override
    {
        closed = true;
        return fail("close {}", name);
    }

    std::string name;
    std::string failure;
    std::atomic<bool> blocks = false;
    bool closed = false;
};

TEST(AdapterRegistry, TellsEveryAdapterWhateverOneDoes)
{
    localAIRuntimeRegistry registry(silentLog());
    auto const context = Context::background();
    auto const good = std::make_shared<FakeAdapter>("c-good");
    auto const slow = std::make_shared<FakeAdapter>("b-slow");
    auto const broken = std::make_shared<FakeAdapter>("a-broken");
    for (auto const& adapter : { good, slow, broken })
        ASSERT_TRUE(registry.Register(context, adapter));
    slow->blocks = true;
    broken->failure = "no such program";

    // Long enough for the others to answer on a busy machine.
    auto const snapshot = registry.Snapshot(context.withTimeout(1s));
    ASSERT_EQ(snapshot.size(), 3u);
    EXPECT_EQ(snapshot[0].Health.Message, "Provider could not be described: no such program");
    EXPECT_EQ(snapshot[1].Health.Message,
        "Provider could not be described: provider did not answer inside the health budget");
    EXPECT_EQ(snapshot[1].Health.State, "unavailable");
    EXPECT_EQ(snapshot[2].Health.State, "ready");
    EXPECT_TRUE(snapshot[2].Instance);

    EXPECT_EQ(registry.Close().error().text(), "close a-broken");
    EXPECT_TRUE(good->closed && slow->closed && broken->closed);
    EXPECT_TRUE(registry.Snapshot(context).empty());
    slow->blocks = false;
    EXPECT_TRUE(registry.Register(context, slow)) << "it can be filled again";
}

} // namespace
} // namespace zelvik::runtime
