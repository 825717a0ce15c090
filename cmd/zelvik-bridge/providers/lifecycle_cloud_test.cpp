#include "providers/lifecycle_cloud.h"

#include "base/log.h"
#include "base/text.h"
#include "net/http_server.h"
#include "testing/environment_variable.h"
#include "testing/error_text.h"
#include "testing/fake_adapter.h"

#include <gmock/gmock.h>
#include <thread>

namespace zelvik::providers {
namespace {

using namespace airuntimeprotocol;
using namespace std::chrono_literals;
using airuntime::direct::SafeRuntimeError;
using ::testing::ElementsAre;
using testing::errorText;

// Records each sleep instead of waiting.
struct SleepRecorder final : Clock {
    Time now() const override { return systemClock().now(); }
    SteadyTime steadyNow() const override { return systemClock().steadyNow(); }
    Result<> sleep(Context const& context, Duration duration) override
    {
        sleeps.push_back(duration);
        TRY(onSleep(context));
        return context.check();
    }

    std::vector<Duration> sleeps;
    std::function<Result<>(Context const&)> onSleep = [](Context const&) { return Result<>(); };
};

struct Response {
    std::string status;  // of the run
    std::string changes; // JSON members that replace the expected ones
    int httpStatus = 200;
};

Response httpError(int status)
{
    return { .httpStatus = status };
}

struct LifecycleCloud : ::testing::Test {
    LifecycleCloud() { request.ModelID = " big "; }
    ~LifecycleCloud() override { server->shutdown({}); }

    Result<airuntime::direct::StreamResult> complete(
        std::vector<Response> scripted, Context const& context = Context::background())
    {
        {
            std::lock_guard lock(mutex);
            responses = std::move(scripted);
            bodies.clear();
        }
        return lifecycleCloudComplete(context, execution, request, clock);
    }

    void respond(http::Request& received, http::Reply& reply)
    {
        std::lock_guard lock(mutex);
        EXPECT_EQ(received.path, "/task/lifecycle-complete");
        headers = received.headers;
        bodies.push_back(received.body().value());
        auto const response = bodies.size() <= responses.size() ? responses[bodies.size() - 1] : httpError(410);
        reply.send(response.httpStatus,
            fmt::format(R"({{"RequestID":"request-1","RunID":7,"Status":"{}","Content":"Done","ProviderInstanceID":3,)"
                        R"("Provider":"Acme","AdapterID":"a","Transport":"t","RunnerRef":"r","Location":"cloud",)"
                        R"("Model":"big","InputTokens":5,"CostMicros":1500000{}{}}})",
                response.status, response.changes.empty() ? "" : ",", response.changes));
    }

    std::string operations()
    {
        std::lock_guard lock(mutex);
        std::vector<std::string> names;
        for (auto const& body : bodies)
            names.emplace_back(json::decode(body).value().textAt("Operation"));
        return text::join(names, " ");
    }

    std::mutex mutex; // guards the next three
    std::vector<Response> responses;
    std::vector<std::string> bodies;
    http::Headers headers;
    std::unique_ptr<http::Server> server
        = http::Server::listen(0, std::bind_front(&LifecycleCloud::respond, this), silentLog()).value();
    std::jthread serving { [this] { (void)server->serve(); } };

    SleepRecorder clock;
    ExecutionRequest request = testing::sampleExecutionRequest();
    lifecycleCloudExecution execution {
        .Delegation
        = { fmt::format("http://127.0.0.1:{}/task/lifecycle-profile ", server->port()), "task-token", " t1 " },
        .Role = "judge",
        .ProviderInstanceID = 3,
        .Model = "big",
        .ExpectedExecutor = { .Provider = " acme" },
        .ActualProvenance = std::make_shared<lifecycleCompletionProvenance>(),
    };
};

TEST_F(LifecycleCloud, PollsWithGrowingWaitsAndRetries)
{
    Response const running { "running" };
    auto const result = complete({ { "queued", "", 202 }, httpError(503), { "running", "not JSON" }, running, running,
        running, running, { "completed" } });
    ASSERT_EQ(errorText(result), "");
    EXPECT_EQ(result->Text, "Done");
    EXPECT_EQ(result->InputTokens, 5);
    EXPECT_EQ(result->Cost, 1.5);
    EXPECT_THAT(clock.sleeps, ElementsAre(250ms, 100ms, 200ms, 500ms, 1s, 2s, 2s));
    EXPECT_EQ(json::encode(*execution.ActualProvenance),
        R"({"providerInstanceId":"3","provider":"Acme","adapterId":"a","transport":"t","runnerId":"r",)"
        R"("location":"cloud","modelId":"big"})");

    std::lock_guard lock(mutex);
    EXPECT_EQ(bodies[0],
        R"({"Model":"big","Operation":"start","ProviderInstanceID":3,"ReasoningEffort":"","RequestID":"request-1",)"
        R"("Role":"judge","System":"","User":"Hi"})");
    EXPECT_EQ(bodies[1],
        R"({"Model":"big","Operation":"poll","ProviderInstanceID":3,"ReasoningEffort":"","RequestID":"request-1",)"
        R"("Role":"judge","RunID":7})");
    EXPECT_EQ(headers.get("X-Code-Agent-Lifecycle-Profile-Token"), "task-token");
    EXPECT_EQ(headers.get("X-Code-Agent-Tenant"), "t1");
    EXPECT_FALSE(headers.has("Authorization"));
}

TEST_F(LifecycleCloud, CancelsOnlyARunThatItGivesUpBeforeItsEnd)
{
    Response const running { "running" };
    Response const cancelled { "cancelled" };
    struct Case {
        std::vector<Response> responses;
        char const* operations;
        char const* error; // '@' stands for "task-scoped cloud lifecycle"
    };
    Case const cases[] = {
        { { httpError(503) }, "start", "@ completion HTTP 503" },
        { { { "running", R"("RunID":0)" } }, "start", "@ start returned mismatched identity" },
        { { { "completed", R"("RequestID":"other")" }, cancelled }, "start cancel",
            "@ start returned mismatched identity" },
        { { running, { "completed", R"("RunID":8)" }, cancelled }, "start poll cancel",
            "@ poll returned mismatched identity" },
        { { running, httpError(403), running, running, cancelled }, "start poll cancel poll poll",
            "@ completion HTTP 403" },
        { { running, httpError(503), httpError(503), httpError(502), cancelled }, "start poll poll poll cancel",
            "@ poll exhausted retries: @ completion HTTP 502" },
        { { running, httpError(403), httpError(503) }, "start poll cancel",
            "@ completion HTTP 403; @ cancellation was unconfirmed (outcome_unknown): @ completion HTTP 503" },
        { { running, httpError(403), running, httpError(404) }, "start poll cancel poll",
            "@ completion HTTP 403; @ cancellation was unconfirmed (outcome_unknown): confirm @ cancellation: "
            "@ completion HTTP 404" },
        { { running, httpError(403), running, { "cancelled", R"("RunID":8)" } }, "start poll cancel poll",
            "@ completion HTTP 403; @ cancellation was unconfirmed (outcome_unknown): "
            "@ cancel confirmation returned mismatched identity" },
        { { { "completed", R"("Transport":"")" } }, "start", "@ terminal result returned mismatched provenance" },
        { { { "completed", R"("Provider":"other")" } }, "start", "@ terminal result returned mismatched provenance" },
        { { { "completed", R"("Model":"small")" } }, "start", "@ terminal result returned mismatched provenance" },
        { { { "completed", R"("Content":" ")" } }, "start", "@ completion returned no content" },
    };
    for (auto const& [scripted, sent, error] : cases) {
        EXPECT_EQ(errorText(complete(scripted)), text::replaceAll(error, "@", "task-scoped cloud lifecycle"));
        EXPECT_EQ(operations(), sent) << error;
    }
}

TEST_F(LifecycleCloud, ReportsATerminalFailureWithItsCode)
{
    auto const shown = [&](Response const& response) {
        auto const error = complete({ response }).error();
        auto const* safe = error.detail<SafeRuntimeError>();
        return safe ? safe->Code + ": " + safe->Message : "not shown";
    };
    EXPECT_EQ(shown({ "failed", R"("ErrorCode":"quota","ErrorMessage":"No credit")" }), "quota: No credit");
    EXPECT_EQ(execution.ActualProvenance->Provider, "Acme");
    EXPECT_EQ(
        shown({ "Completed" }), "completed: The task-scoped cloud lifecycle execution did not complete successfully");
    EXPECT_EQ(shown({ "failed", R"("ErrorMessage":"stack\ntrace")" }), "not shown");
}

TEST_F(LifecycleCloud, CancelsTheRunAfterTheTurnWasCancelled)
{
    Cancellation turn(Context::background());
    clock.onSleep = [&](Context const&) {
        turn.cancel();
        return Result<>();
    };
    auto const error = complete({ { "running" }, httpError(500) }, turn.context()).error();
    EXPECT_EQ(operations(), "start cancel");
    EXPECT_TRUE(error.is(Cause::Cancelled)) << "also when the cloud doesn't confirm";
}

TEST_F(LifecycleCloud, GivesUpOnARunThatIsStillRunningAtTheCancelTimeout)
{
    // The cancel timeout passes during the second wait for a confirmation.
    clock.onSleep = [&](Context const& context) -> Result<> {
        if (clock.sleeps.size() < 3)
            return {};
        EXPECT_LE(context.deadline().value_or(SteadyTime::max()), SteadyClock::now() + 5s);
        return fail(Error("timed out", Cause::DeadlineExceeded));
    };
    Response const running { "running" };
    EXPECT_EQ(errorText(complete({ running, httpError(403), running, running, running })),
        "task-scoped cloud lifecycle completion HTTP 403; task-scoped cloud lifecycle cancellation was unconfirmed "
        "(outcome_unknown): task-scoped cloud lifecycle cancellation remained nonterminal");
    EXPECT_EQ(operations(), "start poll cancel poll poll");
    EXPECT_THAT(clock.sleeps, ElementsAre(250ms, 100ms, 100ms));
}

TEST_F(LifecycleCloud, RefusesAnIncompleteDelegationWithoutARequest)
{
    execution.Delegation.URL = "http://127.0.0.1:1/lifecycle-profile/";
    EXPECT_EQ(errorText(complete({})), "task-scoped cloud lifecycle URL is invalid");
    request.ModelID.clear();
    EXPECT_EQ(errorText(complete({})), "task-scoped cloud lifecycle execution is incomplete");
}

TEST(LifecycleDelegation, TakesItsTenantFromTheEnvironmentWhenItHasNone)
{
    testing::EnvironmentVariable const tenant("AGENT_TENANT", " env ");
    EXPECT_EQ(lifecycleDelegationTenant({ .TenantCode = " " }), "env");
    EXPECT_EQ(lifecycleDelegationTenant({ .TenantCode = "own" }), "own");
}

} // namespace
} // namespace zelvik::providers
