#include "wiki/synced_tools.h"

#include "testing/recorded_log.h"
#include "wiki/test_signed_in.h"

namespace zelvik::wiki {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::StartsWith;

class SyncedToolsTest : public testing::SignedInWiki {
protected:
    void storeCatalog(std::string_view catalog)
    {
        run("INSERT INTO synced_tools_cache (id, version, body, cached_at) VALUES (1, 1, ?, '') "
            "ON CONFLICT (id) DO UPDATE SET body = excluded.body",
            catalog);
    }

    // Returns the result, the error text, or an empty string for an unknown tool.
    std::string call(std::string const& name, json::Object const& arguments = {})
    {
        auto const result = tools.call(context, name, arguments);
        if (!result)
            return "";
        return *result ? json::encode(**result) : result->error().text();
    }

    testing::RecordedLog log;
    SyncedTools tools { config, *cache, log };
};

TEST_F(SyncedToolsTest, AreListedAsStored)
{
    EXPECT_THAT(tools.definitions(context), IsEmpty());
    EXPECT_EQ(call("weather"), "");
    std::string const weather = R"({"annotations":{"size":1.5},"inputSchema":{"type":"object"},"name":"weather"})";
    storeCatalog("[" + weather + "]");
    EXPECT_EQ(json::encode(tools.definitions(context)), "[" + weather + "]");
    EXPECT_THAT(log.take(), IsEmpty());
    for (std::string const incomplete : { R"({"name":5,"inputSchema":{"type":"object"}})", "{}", R"({"name":"tide"})",
             R"({"name":"tide","inputSchema":{}})",
             R"({"name":"tide","inputSchema":{"type":"object"},"description":1})" }) {
        storeCatalog("[" + incomplete + "," + weather + "]");
        EXPECT_EQ(json::encode(tools.definitions(context)), "[" + weather + "]") << "a client would refuse them all";
        EXPECT_THAT(log.take(), ElementsAre(StartsWith("left out an incomplete tool definition: ")));
    }
    EXPECT_EQ(call(""), "") << "a tool without a name can't be called";
    for (auto const* unreadable : { "", " ", "{}", "null", "[1]", "[{}" }) {
        storeCatalog(unreadable);
        EXPECT_THAT(tools.definitions(context), IsEmpty()) << unreadable;
    }
}

TEST_F(SyncedToolsTest, RunInTheCloud)
{
    storeCatalog(R"([{"name": "weather", "inputSchema": {"type": "object"}}])");
    std::string const path = "/cli-tools/invoke";
    cloud.script(path, { .body = R"({"content": [], "isError": true, "more": 18446744073709551615})" });
    EXPECT_EQ(
        call("weather", { { "place", "Ghent" } }), R"({"content":[],"isError":true,"more":18446744073709551615})");
    auto const request = cloud.requests(path).at(0);
    EXPECT_EQ(request.method, "POST");
    EXPECT_EQ(request.headers.get("Content-Type"), "application/json");
    EXPECT_EQ(request.headers.get("Authorization"), "Bearer " + cloud.token);
    EXPECT_EQ(request.body, R"({"arguments":{"place":"Ghent"},"name":"weather"})");

    cloud.script(path, { .status = 403, .body = R"({"error": "not yours"})" });
    EXPECT_EQ(call("weather"), R"(cloud tool "weather" failed: HTTP 403)");
    for (auto const* response : { "[]", "null", "", "{" }) {
        cloud.script(path, { .body = response });
        EXPECT_EQ(call("weather"), R"(cloud tool "weather": bad response)") << response;
    }
    cloud.script(path, { .body = "{     }", .sent = testing::Cloud::Script::Half });
    EXPECT_THAT(call("weather"), StartsWith(R"(cloud tool "weather": )"));

    configure([](Config& settings) { settings.access_token = " "; });
    EXPECT_EQ(call("weather"), "cloud tools need an authenticated session");
    EXPECT_EQ(tools.definitions(context).size(), 1u);
}

} // namespace
} // namespace zelvik::wiki
