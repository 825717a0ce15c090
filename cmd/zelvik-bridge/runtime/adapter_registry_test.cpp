/*
 * Tests the registry with fake adapters whose descriptors and failures can be changed after they
 * were registered. The cases cover a snapshot with a slow and a broken adapter, descriptors that
 * are invalid or change their id, and closing. Each test gets its own registry and a context
 * without a deadline, and sets a timeout only where lateness matters.
 */
#include "runtime/adapter_registry.h"

#include "base/log.h"
#include "testing/error_text.h"
#include "testing/fake_adapter.h"

#include <gmock/gmock.h>

namespace zelvik::runtime {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using testing::errorText;
using testing::FakeAdapter;
using testing::sampleProviderInstance;

class AdapterRegistry : public ::testing::Test {
protected:
    std::shared_ptr<FakeAdapter> add(std::string id)
    {
        auto adapter = std::make_shared<FakeAdapter>(sampleProviderInstance(std::move(id)));
        EXPECT_TRUE(registry.Register(context, adapter));
        return adapter;
    }

    Context const context = Context::background();
    localAIRuntimeRegistry registry { silentLog() };
};

TEST_F(AdapterRegistry, ASlowOrFailingAdapterDoesNotHideTheOthersInASnapshot)
{
    struct Slow : FakeAdapter {
        using FakeAdapter::FakeAdapter;
        Result<airuntimeprotocol::ProviderInstance> Describe(Context const& context) override
        {
            // Registration uses a context without a deadline and so returns at once. Only the
            // snapshot with a timeout has to wait, until its deadline less the time to report.
            if (context.deadline())
                TRY(context.sleep(1h));
            return FakeAdapter::Describe(context);
        }
    };
    add("c-good");
    ASSERT_TRUE(registry.Register(context, std::make_shared<Slow>(sampleProviderInstance("b-slow"))));
    add("a-broken")->setFailure("Describe", Error("no such program"));

    // Long enough for the others to answer on a busy machine.
    auto const snapshot = registry.Snapshot(context.withTimeout(1s));
    ASSERT_EQ(snapshot.size(), 3u);
    EXPECT_EQ(snapshot[0].Health.Message, "Provider could not be described: no such program");
    // This adapter failed by itself while there was time left, so its own error is kept.
    EXPECT_FALSE(snapshot[0].Health.Late);
    EXPECT_EQ(snapshot[1].Health.Message,
        "Provider could not be described: provider did not answer inside the health budget");
    EXPECT_EQ(snapshot[1].Health.State, "unavailable");
    EXPECT_TRUE(snapshot[1].Health.Late);
    EXPECT_EQ(snapshot[2].Health.State, "ready");
    EXPECT_TRUE(snapshot[2].Instance);
    // Without a deadline the slow adapter answers, and the first error by id is that of
    // "a-broken".
    EXPECT_EQ(errorText(registry.Instances(context)), "no such program");
}

TEST_F(AdapterRegistry, RefusesInvalidDescriptors)
{
    EXPECT_EQ(errorText(registry.Register(context, nullptr)), "AI runtime adapter is required");
    EXPECT_THAT(errorText(registry.Register(context, std::make_shared<FakeAdapter>(sampleProviderInstance("")))),
        ::testing::StartsWith("invalid AI runtime adapter descriptor: "));
    // Neither of the refused adapters has entered the map.
    EXPECT_TRUE(registry.Instances(context).value().empty());

    auto const adapter = add("one");
    EXPECT_EQ(registry.Resolve(context, " one ").value().adapter, adapter);
    // The map's key stays "one", so Resolve() finds the adapter but refuses its new id, while a
    // snapshot lists it under that id.
    adapter->setInstance(sampleProviderInstance("another"));
    EXPECT_EQ(errorText(registry.Resolve(context, "one")), "AI runtime provider descriptor is invalid");
    EXPECT_EQ(registry.Snapshot(context).at(0).ID, "another");
}

TEST_F(AdapterRegistry, CloseClosesEveryCurrentAdapterAndAllowsNewOnes)
{
    auto const replaced = add("a");
    auto const first = add("a");
    auto const second = add("b");
    first->setFailure("Close", Error("first"));
    second->setFailure("Close", Error("second"));

    // Adapters are closed in the order of their ids, so the error of "a" is the one returned, and
    // "b" is closed all the same.
    EXPECT_EQ(errorText(registry.Close()), "first");
    EXPECT_THAT(second->calls(), ElementsAre("Close"));
    EXPECT_THAT(replaced->calls(), ElementsAre());
    EXPECT_TRUE(registry.Resolve(context, "a").error().is(errLocalRuntimeNotFound));
    add("a");
    EXPECT_TRUE(registry.Resolve(context, "a"));
}

} // namespace
} // namespace zelvik::runtime
