#include "cloud/cloud_client.h"

#include "testing/cloud.h"

#include <gmock/gmock.h>

namespace zelvik::cloud {
namespace {

using ::testing::MatchesRegex;

class CloudClient : public ::testing::Test {
protected:
    CloudAccount account(std::string token) const
    {
        return CloudAccount({ .api_base = cloud_.base() + "//", .access_token = std::move(token) });
    }

    testing::Cloud cloud_;
    Context const context_ = Context::background();
};

TEST_F(CloudClient, PostsWithAKeyOfItsOwn)
{
    for (int i = 0; i < 2; ++i)
        ASSERT_TRUE(cloudPost(context_, account(cloud_.token), "/document/", R"({"Title":"Tea"})"));
    auto const seen = cloud_.requests("/document/");
    ASSERT_EQ(seen.size(), 2u);
    EXPECT_EQ(seen[0].method, "POST");
    EXPECT_EQ(seen[0].body, R"({"Title":"Tea"})");
    EXPECT_EQ(seen[0].headers.get("Authorization"), "Bearer " + cloud_.token);
    EXPECT_EQ(seen[0].headers.get("Content-Type"), "application/json");
    EXPECT_EQ(seen[0].headers.get("X-Zelvik-Tool"), "zelvik-bridge");
    std::string const key(seen[0].headers.get("Idempotency-Key"));
    EXPECT_THAT(key, MatchesRegex("[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}"));
    EXPECT_NE(seen[1].headers.get("Idempotency-Key"), key);
}

TEST_F(CloudClient, GetsWithTheTokenAlone)
{
    cloud_.script("/document/7", { .body = "as it came " });
    EXPECT_EQ(cloudGet(context_, account(cloud_.token), "/document/7"), "as it came ");
    auto const seen = cloud_.requests().at(0);
    EXPECT_EQ(seen.headers.get("Authorization"), "Bearer " + cloud_.token);
    for (auto const* header : { "Content-Type", "Idempotency-Key", "X-Zelvik-Tool" })
        EXPECT_FALSE(seen.headers.has(header)) << header;
}

TEST_F(CloudClient, AFailureCarriesWhatTheCloudSaid)
{
    cloud_.script("/document/7", { .status = 422, .body = " {\"error\":\"too long\"}\n" });
    for (auto const& answer : { cloudPost(context_, account(cloud_.token), "/document/7", "{}"),
             cloudGet(context_, account(cloud_.token), "/document/7") }) {
        ASSERT_FALSE(answer);
        EXPECT_EQ(answer.error().text(), "HTTP 422:  {\"error\":\"too long\"}\n");
        EXPECT_TRUE(answer.error().is(Cause::HttpStatus));
        EXPECT_EQ(answer.error().code(), 422);
    }
}

TEST_F(CloudClient, NothingIsSentWithoutASignIn)
{
    EXPECT_EQ(cloudPost(context_, account(""), "/document/", "{}").error().text(),
        "no access token - sign in via the desktop app or write the token to the config file");
    EXPECT_EQ(cloudGet(context_, account(""), "/document/7").error().text(), "no access token");
    EXPECT_TRUE(cloud_.requests().empty());
}

} // namespace
} // namespace zelvik::cloud
