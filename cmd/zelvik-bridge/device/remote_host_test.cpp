#include "device/remote_host_routes.h"

#include "base/crypto.h"
#include "testing/temporary_home.h"

#include <gtest/gtest.h>

namespace zelvik::device {
namespace {

using testing::TemporaryHome;

TEST(RemoteHostIdentity, IsPersistentAndSigns)
{
    TemporaryHome const home;
    auto const identity = LoadOrCreateRemoteHostIdentity(home / "data");
    ASSERT_TRUE(identity) << identity.error().text();
    auto const publicKey = crypto::decodeBase64(identity->PublicBase64());
    ASSERT_TRUE(publicKey);
    EXPECT_EQ(readFile(home / "data/remote_host.key").value().substr(32), *publicKey);
    EXPECT_TRUE(crypto::verify(*publicKey, "event", identity->sign("event").value()));
    EXPECT_EQ(LoadOrCreateRemoteHostIdentity(home / "data")->PublicBase64(), identity->PublicBase64());
}

TEST(RemoteHostIdentity, AnInvalidKeyIsNotReplaced)
{
    TemporaryHome const home;
    ASSERT_TRUE(createFile(home / "remote_host.key", "short", Access::Private));
    EXPECT_EQ(LoadOrCreateRemoteHostIdentity(home.path()).error().text(), "invalid remote host identity length: 5");
    EXPECT_EQ(readFile(home / "remote_host.key").value(), "short");
}

TEST(RemoteHostIdentity, AccessTokensMustMatchExactly)
{
    EXPECT_TRUE(api::sameRemoteHostAccessToken("Bearer abc", "abc"));
    for (auto const* header : { "", "abc", "bearer abc", "Bearer abd", "Bearer abcd", "Bearer  abc" })
        EXPECT_FALSE(api::sameRemoteHostAccessToken(header, "abc")) << header;
}

class RemoteHostRoutesTest : public ::testing::Test {
protected:
    std::string send(std::string method, std::string_view path, std::string body = {}, std::string token = "t")
    {
        RemoteHostRoutes handlers(config_, identity_ ? &*identity_ : nullptr);
        api::RouteTable routes;
        handlers.registerRoutes(routes);
        http::Request request(method, path, body);
        request.headers.set("Authorization", "Bearer " + token);
        http::RecordedReply reply;
        routes.serve(request, reply);
        return fmt::format("{} {}", reply.status(), reply.body);
    }

    TemporaryHome home_;
    ConfigStore config_ { home_ / "config.json", { .access_token = "t" } };
    std::optional<RemoteHostIdentity> identity_ { LoadOrCreateRemoteHostIdentity(home_.path()).value() };
};

TEST_F(RemoteHostRoutesTest, ChangingAccessRequiresTheAccessToken)
{
    constexpr auto path = "/remote-host/access";
    EXPECT_EQ(send("GET", path), "200 {\"enabled\":false}\n");
    EXPECT_EQ(send("POST", path, R"({"enabled":true} and more)"), "200 {\"enabled\":true}\n");
    EXPECT_EQ(send("GET", path), "200 {\"enabled\":true}\n");
    EXPECT_TRUE(LoadConfig(config_.path()).value()->snapshot().remote_access_enabled);

    EXPECT_EQ(send("POST", path, R"({"enabled":"no"})"), "400 {\"error\":\"invalid JSON\"}\n");
    EXPECT_EQ(send("PUT", path, R"({"enabled":false})"), "405 {\"error\":\"GET or POST only\"}\n");
    EXPECT_EQ(send("PUT", path, {}, "other"), "401 {\"error\":\"desktop bridge authorization required\"}\n");
    EXPECT_TRUE(config_.snapshot().remote_access_enabled);

    ASSERT_TRUE(config_.change([](Config& config) { config.access_token = ""; }));
    EXPECT_EQ(send("GET", path, {}, ""), "401 {\"error\":\"desktop bridge authorization required\"}\n")
        << "an empty token never matches";
}

TEST_F(RemoteHostRoutesTest, ApprovalsAreCheckedInOrder)
{
    constexpr auto path = "/remote-host/approve";
    constexpr auto body = R"({"host_id":7})";
    EXPECT_EQ(send("GET", path, {}, "other"), "401 {\"error\":\"desktop bridge authorization required\"}\n");
    EXPECT_EQ(send("GET", path), "405 {\"error\":\"POST only\"}\n");
    EXPECT_EQ(send("POST", path), "409 {\"error\":\"remote access is disabled on this desktop\"}\n");
    ASSERT_TRUE(config_.change([](Config& config) { config.remote_access_enabled = true; }));
    for (auto const* bad : { "", "{}", R"({"host_id":0})", R"({"host_id":-7})", R"({"host_id":"7"})" })
        EXPECT_EQ(send("POST", path, bad), "400 {\"error\":\"valid host_id required\"}\n") << bad;
    EXPECT_EQ(send("POST", path, body), "502 {\"error\":\"could not load the pending desktop pairing\"}\n");
    identity_.reset();
    EXPECT_EQ(send("POST", path, body), "503 {\"error\":\"desktop approval identity is unavailable\"}\n");
}

} // namespace
} // namespace zelvik::device
