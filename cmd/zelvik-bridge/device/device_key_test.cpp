#include "device/device_key.h"
#include "device/device_routes.h"

#include "base/crypto.h"
#include "base/log.h"
#include "net/http_server.h"
#include "testing/recorded_log.h"
#include "testing/temporary_home.h"

#include <gmock/gmock.h>
#include <thread>

namespace zelvik::device {
namespace {

using ::testing::ElementsAre;
using testing::TemporaryHome;

TEST(DeviceKey, IsCreatedOnceAndReused)
{
    TemporaryHome const home;
    auto const key = LoadOrCreateSealKeypair(home / "data");
    ASSERT_TRUE(key) << key.error().text();
    EXPECT_EQ(readFile(home / "data/device.key").value(), key->PrivateBytes());
    EXPECT_EQ(LoadOrCreateSealKeypair(home / "data")->PublicBase64(), key->PublicBase64());
}

TEST(DeviceKey, AnInvalidKeyIsNotReplaced)
{
    TemporaryHome const home;
    ASSERT_TRUE(createFile(home / "device.key", std::string(31, 'k'), Access::Private));
    EXPECT_EQ(LoadOrCreateSealKeypair(home.path()).error().text(), "sealedbox: private key must be 32 bytes, got 31");
    EXPECT_EQ(readFile(home / "device.key").value(), std::string(31, 'k'));
}

class DeviceRegistrationTest : public ::testing::Test {
protected:
    std::vector<std::string> registerWith(std::string base, std::string token)
    {
        ConfigStore const config(home_ / "config.json", { .api_base = base, .access_token = token });
        testing::RecordedLog log;
        registerDeviceKey(Context::background(), config, *device_, &key_, log);
        return log.take();
    }

    TemporaryHome home_;
    std::unique_ptr<DeviceState> device_ = LoadDeviceState(home_.path()).value();
    Keypair key_ = LoadOrCreateSealKeypair(home_.path()).value();
};

TEST_F(DeviceRegistrationTest, SendsThePublicKeyToTheCloud)
{
    int status = 200;
    std::string received;
    auto const cloud = http::Server::listen(
        0,
        [&](http::Request& request, http::Reply& reply) {
            received = fmt::format("{} {} {} {}", request.method, request.path, request.headers.get("Authorization"),
                request.body().value_or(""));
            reply.send(status, "ignored body");
        },
        silentLog())
                           .value();
    std::jthread const serving([&] { EXPECT_TRUE(cloud->serve()); });
    auto const base = fmt::format("http://127.0.0.1:{}/api//", cloud->port());

    EXPECT_THAT(registerWith(base, "t"), ElementsAre("device sealing public key registered with cloud"));
    EXPECT_EQ(received,
        "POST /api/desktop-device/register Bearer t "
            + json::encode(json::Object { { "InstallID", device_->InstallID() }, { "Label", bridgeHostName() },
                { "PublicKey", key_.PublicBase64() } }));
    status = 201;
    EXPECT_THAT(registerWith(base, "t"), ElementsAre("device-key register: HTTP 201")) << "only 200 is success";

    received.clear();
    EXPECT_THAT(registerWith(base, ""), ElementsAre()) << "signed out";
    EXPECT_EQ(received, "");
    cloud->shutdown(Duration::zero());
}

TEST_F(DeviceRegistrationTest, FailuresAreOnlyLogged)
{
    EXPECT_THAT(registerWith("//", "t"), ElementsAre());
    EXPECT_THAT(
        registerWith("http://[", "t"), ElementsAre(::testing::StartsWith("device-key register: build request: ")));
    EXPECT_THAT(registerWith("http://127.0.0.1:1", "t"), ElementsAre(::testing::StartsWith("device-key register: ")));
}

TEST_F(DeviceRegistrationTest, RoutesReturnThePublicKeys)
{
    auto const identity = LoadOrCreateRemoteHostIdentity(home_.path()).value();
    auto const get = [&](DeviceRoutes const& device, std::string_view path) {
        api::RouteTable routes;
        device.registerRoutes(routes);
        http::Request request("GET", path);
        http::RecordedReply reply;
        routes.serve(request, reply);
        return fmt::format("{} {}", reply.status(), reply.body);
    };

    DeviceRoutes const withKeys(*device_, &key_, &identity);
    for (auto const* path : { "/device/pubkey", "/code-agent/device/pubkey" })
        EXPECT_EQ(get(withKeys, path),
            fmt::format("200 {{\"host_name\":\"{}\",\"install_id\":\"{}\",\"public_key\":\"{}\"}}\n", bridgeHostName(),
                device_->InstallID(), key_.PublicBase64()));
    EXPECT_EQ(get(withKeys, "/remote-host/identity"),
        fmt::format("200 {{\"install_id\":\"{}\",\"signing_public_key\":\"{}\"}}\n", device_->InstallID(),
            identity.PublicBase64()));

    DeviceRoutes const withoutKeys(*device_, nullptr, nullptr);
    EXPECT_EQ(get(withoutKeys, "/device/pubkey"), "503 {\"error\":\"device sealing key unavailable\"}\n");
    EXPECT_EQ(get(withoutKeys, "/remote-host/identity"), "503 {\"error\":\"remote desktop identity unavailable\"}\n");
}

} // namespace
} // namespace zelvik::device
