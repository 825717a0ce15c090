#include "builder/builder_tools.h"
#include "builder/cloud_request.h"
#include "generation/test_frames.h"
#include "net/http_server.h"
#include "testing/cloud.h"
#include "testing/environment_variable.h"
#include "testing/recorded_log.h"
#include "testing/temporary_home.h"

#include <gmock/gmock.h>
#include <thread>

namespace zelvik::builder {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

Context const background = Context::background();

TEST(BuilderEvents, OneResultRaisesOneEvent)
{
    struct {
        char const* result;
        char const* event;
        char const* data;
    } const cases[] = {
        { R"({"siteChangeProposal":true,"x":1})", "site_change_proposal", R"({"siteChangeProposal":true,"x":1})" },
        { R"({"siteUpdated":true,"generatedImages":true,"siteId":4,"other":1})", "site_updated",
            R"({"draftChanges":null,"pageId":null,"siteId":4})" },
        { R"({"designSystemUpdated":true,"designSystemId":5})", "design_system_updated", R"({"designSystemId":5})" },
        { R"({"siteUpdated":"true","generatedImages":true,"images":[1]})", "generated_images", R"({"images":[1]})" },
        { R"({"siteUpdated":false})", "", "" },
        { "null", "", "" },
    };
    for (auto const& [result, event, data] : cases) {
        auto const raised = builderEvent(*json::decode(result)).value_or(runtimeBuilderEvent());
        EXPECT_EQ(raised.Event, event);
        EXPECT_EQ(raised.Data.text, data);
    }

    auto const envelope = runtimeBuilderToolEvent({ "generated_images", { "[]" } }, Time()).value();
    EXPECT_EQ(envelope.Data.Tool->Name, "zelvik.generated_images");
    EXPECT_EQ(envelope.Data.Tool->Result, R"({"generatedImages":true})") << "non-object data becomes an empty object";
}

TEST(ToolNonces, AreValidForOneConversationAndOneRun)
{
    ToolNonces nonces;
    nonces.issue(" 7 ", { "old" });
    nonces.issue("7", { "new" });
    EXPECT_TRUE(nonces.validLocalToolNonce("7 ", "new"));
    EXPECT_FALSE(nonces.validLocalToolNonce("7", "old"));
    EXPECT_FALSE(nonces.validLocalToolNonce("8", "new"));
    nonces.releaseLocalToolNonce("7", { "old" });
    EXPECT_TRUE(nonces.validLocalToolNonce("7", "new")) << "releasing a replaced nonce does nothing";
    auto const managed = nonces.managedBuilderToolNonce("7");
    EXPECT_EQ(nonces.managedBuilderToolNonce("7 ").text, managed.text);
    nonces.releaseLocalToolNonce("7", { "new" });
    EXPECT_FALSE(nonces.validLocalToolNonce("7", "new"));
    EXPECT_TRUE(nonces.validLocalToolNonce("7", managed.text));
    EXPECT_FALSE(nonces.validLocalToolNonce("7", ""));
}

class EventRoute : public ::testing::Test {
protected:
    EventRoute()
    {
        for (char const* conversation : { "live", "turn", "nobody" })
            nonces.issue(conversation, { "n" });
        events.registerRoutes(routes);
    }

    int post(std::string body, std::string method = "POST")
    {
        http::Request request;
        request.method = std::move(method);
        request.path = "/internal/builder-event";
        request.readBody
            = [body = std::move(body)]() mutable -> Result<std::string> { return std::exchange(body, {}); };
        http::RecordedReply reply;
        routes.serve(request, reply);
        return reply.status();
    }
    int event(std::string const& conversation, std::string const& name = "site_updated")
    {
        return post(fmt::format(
            R"({{"ConversationID":" {} ","Nonce":"n","Event":"{}","Data":{{ "a":1}}}})", conversation, name));
    }

    ToolNonces nonces;
    generation::genRegistry generations;
    generation::Subscription const live = generations.registerGeneration("live", "", {})->subscribe();
    testing::RecordedLog diagnostics;
    BuilderEvents events { nonces, generations, diagnostics };
    api::RouteTable routes;
};

TEST_F(EventRoute, DeliversToSubscribersAndSinks)
{
    EXPECT_EQ(event("live"), 200);
    EXPECT_THAT(testing::takeFrames(live), ElementsAre("event: site_updated\ndata: {\"a\":1}\n\n"));
    EXPECT_EQ(event("nobody"), 204);

    auto first = events.registerRuntimeBuilderEventSink("turn");
    auto const second = events.registerRuntimeBuilderEventSink(" turn ");
    first.reset();
    for (int i = 0; i < 16; ++i)
        EXPECT_EQ(event("turn"), 200);
    diagnostics.take();
    EXPECT_EQ(event("turn"), 204) << "a full queue drops the event without blocking";
    EXPECT_THAT(diagnostics.take(),
        ElementsAre(
            R"(builder_event_receive event="site_updated" conversation="turn" legacy_delivered=false runtime_delivered=false)"));
    EXPECT_EQ(second->drain().size(), 16u);
    EXPECT_FALSE(events.registerRuntimeBuilderEventSink(" "));
}

TEST_F(EventRoute, RejectsInvalidRequests)
{
    EXPECT_EQ(post("", "GET"), 405);
    EXPECT_EQ(post("{"), 400);
    EXPECT_EQ(event("stranger"), 403);
    EXPECT_EQ(event("live", "site_deleted"), 400);
    EXPECT_TRUE(testing::takeFrames(live).empty());
}

// Each test runs in its own process, so it may change the environment.
class Builder : public ::testing::Test {
protected:
    Builder()
    {
        auto const tool = [](char const* name) {
            return testing::CloudTool { .feature = "site",
                .definition = mcp::defineTool(name, "", {}),
                .result = json::Object { { "siteUpdated", true }, { "siteId", 5 } } };
        };
        cloud = std::make_unique<testing::Cloud>(testing::Workspace { .builderTools = { tool("update_page") } });
        EXPECT_TRUE(config.change([&](Config& changed) {
            changed.api_base = cloud->base() + "/";
            changed.access_token = cloud->token;
        }));
    }

    testing::EnvironmentVariable const environment[5]
        = { { "ZELVIK_TOOL_FEATURE", " site " }, { "ZELVIK_TOOL_SITE_ID", "5" }, { "ZELVIK_CONVERSATION_ID", "c 1" },
              { "ZELVIK_TOOL_NONCE", "n" }, { "ZELVIK_TOOL_VISUAL_REFERENCE_FILE_IDS", "9" } };
    testing::TemporaryHome home;
    ConfigStore config { home / "config.json", {} };
    std::unique_ptr<testing::Cloud> cloud;
    testing::RecordedLog diagnostics;
    BuilderTools tools { config, diagnostics };
};

TEST_F(Builder, HasNoToolsOutsideABuilderConversation)
{
    for (auto const& [name, value] :
        { std::pair("ZELVIK_TOOL_FEATURE", "design"), std::pair("ZELVIK_TOOL_SITE_ID", "0"),
            std::pair("ZELVIK_CONVERSATION_ID", " "), std::pair("ZELVIK_TOOL_NONCE", "") }) {
        testing::EnvironmentVariable const other(name, value);
        EXPECT_TRUE(tools.definitions(background).empty()) << name;
        EXPECT_FALSE(tools.call(background, "update_page", {})) << name;
    }
    EXPECT_TRUE(cloud->requests().empty());
}

TEST_F(Builder, LeavesOutIncompleteDefinitions)
{
    cloud->script("/chat/local-tools/catalog",
        { .body
            = R"({"Tools": [{"name": "update_page"}, "paint", {"name": "rest", "inputSchema": {"type": "object"}}]})" });
    auto const listed = tools.definitions(background);
    ASSERT_EQ(listed.size(), 1u) << "a client would refuse the whole list, our own tools included";
    EXPECT_EQ(listed[0].textAt("name"), "rest");
    EXPECT_EQ(diagnostics.take().size(), 2u);
}

TEST_F(Builder, ForwardsCallsAndPostsTheirEvents)
{
    EXPECT_EQ(tools.definitions(background).size(), 1u);
    EXPECT_EQ(cloud->requests().back().query, "conversationId=c%201&feature=site&siteId=5");
    EXPECT_FALSE(tools.call(background, "zelvik_search", {})) << "a built-in tool";

    std::vector<std::string> posts;
    auto const daemon = http::Server::listen(
        0, [&](auto& request, auto& reply) { posts.push_back(*request.body()), reply.send(204, ""); }, silentLog())
                            .value();
    std::jthread const serving([&] { EXPECT_TRUE(daemon->serve()); });
    ASSERT_TRUE(config.change([&](Config& changed) { changed.bridge_port = daemon->port(); }));
    diagnostics.take();
    auto const result = *tools.call(background, "update_page", { { "title", "Tea" } });
    ASSERT_TRUE(result) << result.error().text();
    EXPECT_EQ(*result, mcp::textResult("{\n  \"siteId\": 5,\n  \"siteUpdated\": true\n}"));
    EXPECT_EQ(cloud->requests("/chat/local-tools/invoke").back().body,
        R"({"Feature":"site","ConversationID":0,"SiteID":5,"DesignSystemID":0,"Name":"update_page","Arguments":{"title":"Tea"},"VisualReferenceFileIDs":[9]})");
    EXPECT_THAT(posts,
        ElementsAre(
            R"({"ConversationID":"c 1","Data":{"draftChanges":null,"pageId":null,"siteId":5},"Event":"site_updated","Nonce":"n"})"));
    EXPECT_THAT(diagnostics.take(),
        ElementsAre(HasSubstr("builder_tool_start conversation=\"c 1\" feature=\"site\" site_id=5 design_system_id=0 "
                              "tool=\"update_page\""),
            HasSubstr("result=\"success\" elapsed_ms="),
            "builder_event_post event=\"site_updated\" conversation=\"c 1\" result=\"complete\" status=204"));

    cloud->script("/chat/local-tools/invoke",
        { .status = 422, .body = R"({"detail":" ","error":"no /home/me page"})", .times = 1 });
    EXPECT_EQ((*tools.call(background, "update_page", {})).error().text(),
        "local tool invocation failed (HTTP 422): no local path page");
    cloud->script("/chat/local-tools/invoke", { .status = 502, .body = R"({"error":"inner"})", .times = 1 });
    EXPECT_EQ((*tools.call(background, "update_page", {})).error().text(), "local tool invocation failed (HTTP 502)");
    cloud->script("/chat/local-tools/catalog", { .status = 503 });
    EXPECT_EQ((*tools.call(background, "zelvik_search", {})).error().text(), "local tool catalog failed (HTTP 503)")
        << "every call needs the catalogue";
    EXPECT_TRUE(tools.definitions(background).empty());
    daemon->shutdown({});
}

} // namespace
} // namespace zelvik::builder
