#include "testing/cloud.h"

#include "net/http_client.h"

#include <gmock/gmock.h>

namespace zelvik::testing {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

auto const context = Context::background();

struct JsonResponse {
    int status = 0;
    json::Value value;
};

// Sends an authenticated request.
JsonResponse call(Cloud const& cloud, std::string_view path, std::string body = "", std::string key = "")
{
    http::ClientRequest request { .method = body.empty() ? "GET" : "POST", .url = cloud.base() + std::string(path) };
    request.headers.set("Authorization", "Bearer " + cloud.token);
    request.headers.set("Idempotency-Key", key);
    request.body = std::move(body);
    auto const response = http::send(context, request).value();
    return { response.status, json::decode(response.body).value() };
}

std::vector<std::string> titles(json::Value const& page)
{
    std::vector<std::string> titles;
    for (auto const& row : *page.find("rows")->array())
        titles.emplace_back(row.textAt("Title"));
    return titles;
}

TEST(Cloud, ListsDocumentsPageByPageNewestFirst)
{
    Cloud cloud({ .documents = {
                      { .ID = 1, .Title = "old", .UpdatedAt = "2026-01-01T00:00:00Z" },
                      { .ID = 2, .Title = "new", .UpdatedAt = "2026-03-01T00:00:00Z" },
                      { .ID = 3, .Title = "middle", .UpdatedAt = "2026-02-01T00:00:00Z" },
                  } });
    auto const page = [&](int number) {
        return call(
            cloud, fmt::format("/document/datatable?page={}&pageSize=2&sortBy=updated_at&sortOrder=desc", number));
    };
    EXPECT_THAT(titles(page(1).value), ElementsAre("new", "middle"));
    EXPECT_THAT(titles(page(2).value), ElementsAre("old"));
    EXPECT_THAT(titles(page(3).value), ElementsAre());
    EXPECT_EQ(page(3).value.find("total")->integer(), 3);
}

TEST(Cloud, CreatesAndUpdatesDocuments)
{
    Cloud cloud({ .spaces = { { .ID = 4, .Name = "Garden" } } });
    auto const created
        = call(cloud, "/document/", R"({"Title": "Rain barrel", "Body": "Empty it.", "IsPublished": false})", "k");
    EXPECT_EQ(created.status, 200);
    EXPECT_EQ(created.value.find("ID")->integer(), 1);
    EXPECT_EQ(created.value.find("DocumentSpaceID")->integer(), 4);
    EXPECT_EQ(created.value.textAt("Slug"), "rain-barrel");
    EXPECT_EQ(call(cloud, "/document/", R"({"Title": "Rain barrel"})", "k").value, created.value)
        << "same idempotency key";
    EXPECT_EQ(call(cloud, "/document/", R"({"Title": " "})").status, 400);

    EXPECT_EQ(call(cloud, "/document/1", R"({"Body": "Empty it in November."})").value.find("Version")->integer(), 2);
    auto const read = call(cloud, "/document/1").value;
    EXPECT_EQ(read.textAt("Title"), "Rain barrel");
    EXPECT_EQ(read.textAt("Body"), "Empty it in November.");
    EXPECT_EQ(read.find("IsPublished")->boolean(), false);
    EXPECT_EQ(call(cloud, "/document/2").status, 404);
}

TEST(Cloud, RejectsRequestsWithoutItsToken)
{
    Cloud cloud;
    auto const anonymous = http::send(context, { .url = cloud.base() + "/document/1" }).value();
    EXPECT_EQ(anonymous.status, 401);
    EXPECT_EQ(cloud.requests("/document/1").size(), 1u);
}

TEST(Cloud, StreamsSkillEvents)
{
    Cloud cloud;
    std::string received;
    http::ClientRequest request { .url = cloud.base() + "/ai-skill/sse" };
    request.headers.set("Authorization", "Bearer " + cloud.token);
    request.onBody = [&](std::string_view chunk) -> Result<> {
        received += chunk;
        return {};
    };
    std::jthread listener([&] { EXPECT_EQ(http::send(context, request)->status, 200); });
    cloud.service.sendToSkillStreams("event: skill\ndata: {}\n\n");
    cloud.service.endSkillStreams();
    listener.join();
    EXPECT_EQ(received, ": connected\n\nevent: skill\ndata: {}\n\n");
}

TEST(Cloud, RunsTools)
{
    auto const definition = json::decode(R"({"name": "paint"})").value();
    Cloud cloud({ .tools = { { .definition = definition, .result = json::Object { { "content", json::Array() } } } },
        .builderTools = { { .feature = "site",
            .definition = definition,
            .result = json::Object { { "siteUpdated", true }, { "siteId", 0 } } } } });
    EXPECT_TRUE(call(cloud, "/cli-tools/invoke", R"({"name": "paint", "arguments": {}})").value.find("content"));
    EXPECT_EQ(call(cloud, "/cli-tools/invoke", R"({"name": "burn", "arguments": {}})").status, 404);

    auto const catalog = "/chat/local-tools/catalog?conversationId=9&feature=site&siteId=3";
    EXPECT_EQ(call(cloud, catalog).value.find("Tools")->array()->size(), 1u);
    auto const invocation = R"({"Feature": "site", "SiteID": 3, "Name": "paint", "Arguments": {}})";
    EXPECT_EQ(call(cloud, "/chat/local-tools/invoke", invocation).value.find("Result")->find("siteId")->integer(), 3);
    EXPECT_EQ(call(cloud, "/chat/local-tools/invoke", R"({"Feature": "design", "Name": "paint"})").status, 422);
}

TEST(Cloud, SendsScriptedFailures)
{
    Cloud cloud;
    http::ClientRequest request { .url = cloud.base() + "/document/1" };
    cloud.script("/document/1", { .status = 503, .body = "closed", .times = 1 });
    EXPECT_EQ(http::send(context, request)->body, "closed");
    EXPECT_EQ(http::send(context, request)->status, 401) << "the script is used up";

    cloud.script("/document/1", { .body = "one half", .sent = Cloud::Script::Half });
    EXPECT_THAT(http::send(context, request).error().text(), HasSubstr("with 4 bytes"));
    cloud.script("/document/1", { .sent = Cloud::Script::Nothing });
    request.timeout = 20ms;
    EXPECT_TRUE(http::send(context, request).error().is(Cause::DeadlineExceeded));
}

} // namespace
} // namespace zelvik::testing
