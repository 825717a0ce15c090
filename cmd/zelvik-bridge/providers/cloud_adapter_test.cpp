#include "providers/cloud_adapter.h"

#include "base/log.h"
#include "testing/cloud.h"
#include "testing/error_text.h"
#include "testing/fake_adapter.h"
#include "testing/temporary_home.h"

#include <gmock/gmock.h>

namespace zelvik::providers {
namespace {

using namespace airuntimeprotocol;
using ::testing::ElementsAre;
using testing::errorText;

struct CloudAdapter : ::testing::Test {
    std::vector<std::string> run(ExecutionRequest const& request)
    {
        auto handle = adapter->Start(context, request).value();
        return testing::outline(testing::readAllEvents(handle.Events));
    }

    Context const context = Context::background();
    testing::TemporaryHome home;
    testing::Cloud cloud;
    ConfigStore config { home.path() / "config.json",
        { .api_base = cloud.base() + "//", .access_token = cloud.token } };
    Tasks tasks { context, silentLog() };
    std::shared_ptr<Adapter> const adapter
        = newCloudCompletionAdapter(config, "desktop:1", tasks, systemClock()).value();
};

TEST_F(CloudAdapter, HealthFollowsTheSignIn)
{
    EXPECT_TRUE(adapter->Describe(context)->Health.ready());
    ASSERT_TRUE(config.change([](Config& changed) { changed.access_token = " "; }));
    EXPECT_EQ(adapter->Describe(context)->Health.State, "authentication-required");
    EXPECT_EQ(errorText(cloudComplete(context, config.snapshot(), "", "Hi")),
        "not signed in - the cloud planning model needs an authenticated session");
}

TEST_F(CloudAdapter, AnswersInOnePiece)
{
    cloud.script("/chat/complete", { .body = R"({"Content":"Hello","Other":1})" });
    auto request = testing::sampleExecutionRequest();
    request.Instructions = "Be brief.";
    request.ModelID = "not sent";
    EXPECT_THAT(
        run(request), ElementsAre("status.changed running", "message.completed Hello", "status.changed completed"));
    auto const sent = cloud.requests("/chat/complete").at(0);
    EXPECT_EQ(sent.body, R"({"Feature":"general","System":"Be brief.","User":"Hi"})");
    EXPECT_EQ(sent.headers.get("Authorization"), "Bearer " + cloud.token);
}

TEST_F(CloudAdapter, AcceptsOnlyAWellFormed200)
{
    std::pair<testing::Cloud::Script, char const*> const cases[] = {
        { { 200, "{}" }, "" },
        { { 200, "<html>" }, "malformed cloud completion response" },
        { { 201, " created\n" }, "cloud completion HTTP 201: created" },
        { { 401, "no" }, "session expired - sign in again in the web app" },
    };
    for (auto const& [script, error] : cases) {
        cloud.script("/chat/complete", script);
        EXPECT_EQ(errorText(cloudComplete(context, config.snapshot(), "", "Hi")), error);
    }
}

TEST_F(CloudAdapter, SendsADelegatedTurnToTheLifecycleEndpointOnly)
{
    cloud.script("/lifecycle-complete", { .status = 403 });
    auto request = testing::sampleExecutionRequest();
    request.ModelID = "big";
    request.LifecycleExecution = { { cloud.base() + "/lifecycle-profile", "task-token" }, "judge", 3, "big" };
    EXPECT_THAT(run(request), ElementsAre("status.changed running", "error provider_error", "status.changed failed"));
    ASSERT_EQ(cloud.requests().size(), 1u);
    EXPECT_EQ(cloud.requests()[0].path, "/lifecycle-complete");
}

} // namespace
} // namespace zelvik::providers
