#include "testing/cloud.h"

#include "net/http_client.h"

#include <gmock/gmock.h>

namespace zelvik::testing {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

auto const forever = Context::background();

struct Told {
    int status = 0;
    json::Value value;
};

// A signed-in call.
Told ask(Cloud const& cloud, std::string_view path, std::string body = "", std::string key = "")
{
    http::ClientRequest request { .method = body.empty() ? "GET" : "POST", .url = cloud.base() + std::string(path) };
    request.headers.set("Authorization", "Bearer " + cloud.token);
    request.headers.set("Idempotency-Key", key);
    request.body = std::move(body);
    auto const answer = http::send(forever, request).value();
    return { answer.status, json::decode(answer.body).value() };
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
        return ask(
            cloud, fmt::format("/document/datatable?page={}&pageSize=2&sortBy=updated_at&sortOrder=desc", number));
    };
    EXPECT_THAT(titles(page(1).value), ElementsAre("new", "middle"));
    EXPECT_THAT(titles(page(2).value), ElementsAre("old"));
    EXPECT_THAT(titles(page(3).value), ElementsAre());
    EXPECT_EQ(page(3).value.find("total")->integer(), 3);
}

TEST(Cloud, KeepsWhatIsWritten)
{
    Cloud cloud({ .spaces = { { .ID = 4, .Name = "Garden" } } });
    auto const made
        = ask(cloud, "/document/", R"({"Title": "Rain barrel", "Body": "Empty it.", "IsPublished": false})", "k");
    EXPECT_EQ(made.status, 200);
    EXPECT_EQ(made.value.find("ID")->integer(), 1);
    EXPECT_EQ(made.value.find("DocumentSpaceID")->integer(), 4);
    EXPECT_EQ(made.value.textAt("Slug"), "rain-barrel");
    EXPECT_EQ(ask(cloud, "/document/", R"({"Title": "Rain barrel"})", "k").value, made.value) << "the same wish";
    EXPECT_EQ(ask(cloud, "/document/", R"({"Title": " "})").status, 400);

    EXPECT_EQ(ask(cloud, "/document/1", R"({"Body": "Empty it in November."})").value.find("Version")->integer(), 2);
    auto const read = ask(cloud, "/document/1").value;
    EXPECT_EQ(read.textAt("Title"), "Rain barrel");
    EXPECT_EQ(read.textAt("Body"), "Empty it in November.");
    EXPECT_EQ(read.find("IsPublished")->boolean(), false);
    EXPECT_EQ(ask(cloud, "/document/2").status, 404);
}

TEST(Cloud, KnowsOnlyItsOwnToken)
{
    Cloud cloud;
    auto const stranger = http::send(forever, { .url = cloud.base() + "/document/1" }).value();
    EXPECT_EQ(stranger.status, 401);
    EXPECT_EQ(cloud.requests("/document/1").size(), 1u);
}

TEST(Cloud, AnnouncesSkills)
{
    Cloud cloud;
    std::string heard;
    http::ClientRequest listening { .url = cloud.base() + "/ai-skill/sse" };
    listening.headers.set("Authorization", "Bearer " + cloud.token);
    listening.onBody = [&](std::string_view piece) -> Result<> {
        heard += piece;
        return {};
    };
    std::jthread listener([&] { EXPECT_EQ(http::send(forever, listening)->status, 200); });
    cloud.service.sendToSkillStreams("event: skill\ndata: {}\n\n");
    cloud.service.endSkillStreams();
    listener.join();
    EXPECT_EQ(heard, ": connected\n\nevent: skill\ndata: {}\n\n");
}

TEST(Cloud, RunsTools)
{
    auto const definition = json::decode(R"({"name": "paint"})").value();
    Cloud cloud({ .tools = { { .definition = definition, .result = json::Object { { "content", json::Array() } } } },
        .builderTools = { { .feature = "site",
            .definition = definition,
            .result = json::Object { { "siteUpdated", true }, { "siteId", 0 } } } } });
    EXPECT_TRUE(ask(cloud, "/cli-tools/invoke", R"({"name": "paint", "arguments": {}})").value.find("content"));
    EXPECT_EQ(ask(cloud, "/cli-tools/invoke", R"({"name": "burn", "arguments": {}})").status, 404);

    auto const catalog = "/chat/local-tools/catalog?conversationId=9&feature=site&siteId=3";
    EXPECT_EQ(ask(cloud, catalog).value.find("Tools")->array()->size(), 1u);
    auto const call = R"({"Feature": "site", "SiteID": 3, "Name": "paint", "Arguments": {}})";
    EXPECT_EQ(ask(cloud, "/chat/local-tools/invoke", call).value.find("Result")->find("siteId")->integer(), 3);
    EXPECT_EQ(ask(cloud, "/chat/local-tools/invoke", R"({"Feature": "design", "Name": "paint"})").status, 422);
}

TEST(Cloud, FailsAsTold)
{
    Cloud cloud;
    http::ClientRequest request { .url = cloud.base() + "/document/1" };
    cloud.script("/document/1", { .status = 503, .body = "closed", .times = 1 });
    EXPECT_EQ(http::send(forever, request)->body, "closed");
    EXPECT_EQ(http::send(forever, request)->status, 401) << "its own answer again";

    cloud.script("/document/1", { .body = "one half", .sent = Cloud::Script::Half });
    EXPECT_THAT(http::send(forever, request).error().text(), HasSubstr("4 bytes remaining"));
    cloud.script("/document/1", { .sent = Cloud::Script::Nothing });
    request.timeout = 20ms;
    EXPECT_TRUE(http::send(forever, request).error().is(Cause::DeadlineExceeded));
}

} // namespace
} // namespace zelvik::testing
