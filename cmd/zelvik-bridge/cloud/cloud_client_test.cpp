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

TEST_F(CloudClient, EachPostHasItsOwnIdempotencyKey)
{
    for (int i = 0; i < 2; ++i)
        ASSERT_TRUE(cloudPost(context_, account(cloud_.token), "/document/", R"({"Title":"Tea"})"));
    auto const received = cloud_.requests("/document/");
    ASSERT_EQ(received.size(), 2u);
    EXPECT_EQ(received[0].method, "POST");
    EXPECT_EQ(received[0].body, R"({"Title":"Tea"})");
    EXPECT_EQ(received[0].headers.get("Authorization"), "Bearer " + cloud_.token);
    EXPECT_EQ(received[0].headers.get("Content-Type"), "application/json");
    EXPECT_EQ(received[0].headers.get("X-Zelvik-Tool"), "zelvik-bridge");
    std::string const key(received[0].headers.get("Idempotency-Key"));
    EXPECT_THAT(key, MatchesRegex("[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}"));
    EXPECT_NE(received[1].headers.get("Idempotency-Key"), key);
}

TEST_F(CloudClient, AGetSendsOnlyTheToken)
{
    cloud_.script("/document/7", { .body = "as it came " });
    EXPECT_EQ(cloudGet(context_, account(cloud_.token), "/document/7"), "as it came ");
    auto const received = cloud_.requests().at(0);
    EXPECT_EQ(received.headers.get("Authorization"), "Bearer " + cloud_.token);
    for (auto const* header : { "Content-Type", "Idempotency-Key", "X-Zelvik-Tool" })
        EXPECT_FALSE(received.headers.has(header)) << header;
}

TEST_F(CloudClient, ErrorsIncludeTheStatusAndBody)
{
    cloud_.script("/document/7", { .status = 422, .body = " {\"error\":\"too long\"}\n" });
    for (auto const& response : { cloudPost(context_, account(cloud_.token), "/document/7", "{}"),
             cloudGet(context_, account(cloud_.token), "/document/7") }) {
        ASSERT_FALSE(response);
        EXPECT_EQ(response.error().text(), "HTTP 422:  {\"error\":\"too long\"}\n");
        EXPECT_TRUE(response.error().is(Cause::HttpStatus));
        EXPECT_EQ(response.error().code(), 422);
    }
}

TEST_F(CloudClient, ErrorsRepeatNoTokenAndNoWholeWebPage)
{
    auto const refusal = [&](std::string body) {
        cloud_.script("/document/7", { .status = 403, .body = std::move(body) });
        return cloudGet(context_, account(cloud_.token), "/document/7").error().text();
    };
    auto const page = "<html>Blocked: Authorization: Bearer " + cloud_.token;
    EXPECT_EQ(refusal(page), "HTTP 403: <html>Blocked: Authorization: Bearer ***");
    EXPECT_EQ(refusal(std::string(995, ' ') + page), "HTTP 403: " + std::string(995, ' ') + "<html");
    std::string const detail(2000, 'x');
    EXPECT_EQ(
        refusal("{\"detail\": \"" + detail + cloud_.token + "\"}"), "HTTP 403: {\"detail\": \"" + detail + "***\"}");

    http::ClientRequest request;
    request.headers.set("Authorization", "Bearer to");
    EXPECT_EQ(refusalText(request, "Go to the top"), "Go to the top");
}

TEST_F(CloudClient, ARedirectedWriteFails)
{
    cloud_.script("/sign-in", { .body = "Please sign in" });
    for (int const status : { 301, 302, 303, 307, 308 }) {
        cloud_.script("/document/7", { .status = status, .location = cloud_.base() + "/sign-in" });
        auto const written = cloudPost(context_, account(cloud_.token), "/document/7", "{}");
        ASSERT_FALSE(written) << status;
        EXPECT_EQ(written.error().code(), status);
        EXPECT_EQ(cloudGet(context_, account(cloud_.token), "/document/7"), "Please sign in");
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
