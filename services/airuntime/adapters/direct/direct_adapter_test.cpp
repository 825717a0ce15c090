#include "services/airuntime/adapters/direct/direct_adapter.h"

#include "base/log.h"
#include "testing/error_text.h"
#include "testing/fake_adapter.h"

#include <gmock/gmock.h>

namespace zelvik::airuntime::direct {
namespace {

using namespace airuntimeprotocol;
using namespace std::chrono_literals;
using ::testing::ElementsAre;
using testing::errorText;
using testing::outline;
using testing::readAllEvents;

Result<StreamResult> waitUntilStopped(Context const& context, ExecutionRequest const&, TokenCallback const&)
{
    TRY(context.sleep(1h));
    return {};
}

struct DirectAdapterTest : ::testing::Test {
    DirectAdapterTest() { instance.Capabilities = { .TextOutput = true, .Interrupt = true }; }
    ~DirectAdapterTest() override { owner.cancel(); }

    std::shared_ptr<Adapter> make(StreamFunc stream)
    {
        return New({ instance, std::move(stream) }, tasks, systemClock()).value();
    }

    std::vector<EventEnvelope> run(StreamFunc stream)
    {
        auto handle = make(std::move(stream))->Start(context, request).value();
        return readAllEvents(handle.Events);
    }

    std::vector<EventEnvelope> runWithResult(Result<StreamResult> const& result)
    {
        return run([=](auto const&...) { return result; });
    }

    Context const context = Context::background();
    ProviderInstance instance = testing::sampleProviderInstance();
    ExecutionRequest const request = testing::sampleExecutionRequest();
    Cancellation owner { context };
    Tasks tasks { owner.context(), silentLog() };
};

TEST_F(DirectAdapterTest, RefusesAnInstanceItCannotServe)
{
    auto const error = [&](StreamFunc stream) { return errorText(New({ instance, stream }, tasks, systemClock())); };
    instance.Capabilities.Tools = true;
    instance.Capabilities.Agentic = { .SchemaVersion = 1, .AuthorizedToolCatalogue = true };
    EXPECT_EQ(error(waitUntilStopped), "direct provider advertises an unavailable tool catalogue");
    instance.Capabilities.Steer = true;
    EXPECT_EQ(error(waitUntilStopped), "direct provider advertises unsupported agent capabilities");
    EXPECT_EQ(error(nullptr), "direct provider stream is required");
    instance.ID.clear();
    EXPECT_EQ(error(nullptr), "invalid direct provider descriptor: provider instance identity is incomplete");
}

TEST_F(DirectAdapterTest, ReportsAResultInOrder)
{
    auto const events = run([](Context const&, ExecutionRequest const& turn, TokenCallback const& onToken) {
        onToken("");
        onToken("Hi");
        turn.Emit("own-id", EventKind::progressUpdated, { .Summary = "Half way" });
        return StreamResult {
            .Text = "Hi",
            .Artifacts = { { { .ID = "a1", .Kind = "image", .ContentType = "image/png" }, { "p", "a", "m" } } },
            .ToolEvents = { { "1", "read", "ok" }, { "2", "write", "", "denied" } },
            .InputTokens = 3,
            .CacheReadTokens = 2,
            .CacheSplitKnown = true,
            .Cost = 0.0000019,
        };
    });
    ASSERT_THAT(outline(events),
        ElementsAre("status.changed running", "message.delta Hi", "progress.updated", "tool.completed", "tool.failed",
            "message.completed Hi", "artifact.created", "usage.updated", "status.changed completed"));
    EXPECT_EQ(events[1].EventID, "request-1-2");
    EXPECT_EQ(events[2].EventID, "own-id");
    EXPECT_EQ(events[4].Data.Message, "denied");
    EXPECT_EQ(json::encode(events[7].Data.Usage),
        R"({"inputTokens":3,"costMicros":1,"cacheSplit":{"readTokens":2,"writeTokens":0}})");
}

TEST_F(DirectAdapterTest, LeavesOutWhatIsEmptyOrImpossible)
{
    for (auto const& result : { StreamResult { .CacheReadTokens = 5 }, StreamResult { .Text = " ", .Cost = 1e300 } })
        EXPECT_THAT(outline(runWithResult(result)), ElementsAre("status.changed running", "status.changed completed"));
}

TEST_F(DirectAdapterTest, FailsRatherThanLoseAnArtifact)
{
    EXPECT_THAT(outline(runWithResult(StreamResult { .Artifacts = { {} } })),
        ElementsAre("status.changed running", "error provider_error", "status.changed failed"));
}

TEST_F(DirectAdapterTest, ShowsOnlySafeErrorTexts)
{
    constexpr auto generic = "provider_error: The AI provider could not complete this request: failed";
    std::pair<Error, char const*> const cases[] = {
        { Error("key sk-123 refused"), generic },
        { Error("too slow", Cause::DeadlineExceeded), generic },
        { Error("gone", Cause::Cancelled).within("post"), "cancelled: The AI request was cancelled: cancelled" },
        { NewSafeRuntimeError(" quota ", " No credit left ").within("post"), "quota: No credit left: failed" },
        { NewSafeRuntimeError("quota exceeded", "No credit left"), generic },
        { NewSafeRuntimeError("quota", std::string(1001, 'a')), generic },
        { Error("").withDetail(SafeRuntimeError { "quota", "Two\nlines" }), generic },
    };
    for (auto const& [error, shown] : cases) {
        auto const events = runWithResult(fail(error));
        ASSERT_EQ(events.size(), 3u);
        EXPECT_EQ(fmt::format("{}: {}: {}", events[1].Data.Code, events[1].Data.Message, events[2].Data.Status), shown);
    }
}

TEST_F(DirectAdapterTest, RunsOneTurnPerSegmentAndFreesItBeforeTheStreamEnds)
{
    auto const adapter = make(waitUntilStopped);
    for (int round = 0; round < 50; ++round) {
        auto handle = adapter->Start(context, request).value();
        EXPECT_EQ(errorText(adapter->Start(context, request)), "direct provider segment is already running");
        EXPECT_TRUE(round % 2 ? adapter->Interrupt(context, " segment-1 ") : adapter->Stop(context, "segment-1"));
        EXPECT_THAT(outline(readAllEvents(handle.Events)),
            ElementsAre("status.changed running", "error cancelled", "status.changed cancelled"));
    }
    EXPECT_EQ(errorText(adapter->Interrupt(context, "segment-1")), "direct provider segment is not running");
    EXPECT_TRUE(adapter->Stop(context, "segment-1"));
}

TEST_F(DirectAdapterTest, FreesTheSegmentWhenTheReaderLeaves)
{
    auto const adapter = make([](Context const&, ExecutionRequest const&, TokenCallback const& onToken) {
        for (int i = 0; i < 1000; ++i)
            onToken("more than the queue holds");
        return StreamResult {};
    });
    EXPECT_TRUE(adapter->Start(context, request).value().Events.next(context));
    ASSERT_THAT(tasks.join(30s), ::testing::IsEmpty());
    EXPECT_EQ(errorText(adapter->Interrupt(context, "segment-1")), "direct provider segment is not running");
}

TEST_F(DirectAdapterTest, TurnOutlivesItsAdapterAndEndsWithTheOwner)
{
    auto handle = make(waitUntilStopped)->Start(context, request).value();
    owner.cancel();
    EXPECT_EQ(outline(readAllEvents(handle.Events)).back(), "status.changed cancelled");
}

} // namespace
} // namespace zelvik::airuntime::direct
