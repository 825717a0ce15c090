#include "lib/bridge/bridge_commands.h"

#include "lib/bridge/loopback_client.h"
#include "lib/bridge/test_bridge.h"
#include "testing/foreign_server.h"
#include "testing/temporary_home.h"

#include <gmock/gmock.h>

namespace zelvik {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::StartsWith;

class BridgeCommandsTest : public ::testing::Test {
protected:
    Context const context_ = Context::background();
    testing::TemporaryHome home_;
    testing::TestBridge bridge_ { home_.path() };
    BridgeCommands commands_ { { home_ / "program", fail("no data folder"), bridge_.config_path } };
};

template <class T>
std::string error_of(Result<T> const& result)
{
    return result ? "(none)" : result.error().text();
}

TEST_F(BridgeCommandsTest, VerifyThatThePortBelongsToTheBridge)
{
    EXPECT_EQ(commands_.bridge_get_port(context_).value(), bridge_.port());

    auto const not_the_bridge
        = fmt::format("bridge_port {} is not the active Zelvik bridge - daemon may still be starting", bridge_.port());
    for (auto const& [status, info] : { std::pair(200, R"({"name":"Zelvik-Bridge"})"), std::pair(200, R"({"name":7})"),
             std::pair(200, "zelvik-bridge"), std::pair(500, R"({"name":"zelvik-bridge"})") }) {
        bridge_.on_request("/info", status, info);
        EXPECT_EQ(error_of(commands_.bridge_get_port(context_)), not_the_bridge) << info;
        EXPECT_EQ(error_of(commands_.bridge_push_auth(context_, "secret", 1, 2, {})), not_the_bridge);
        EXPECT_EQ(error_of(commands_.bridge_set_remote_access(context_, true)), not_the_bridge);
    }
    for (auto const& request : bridge_.requests.take())
        EXPECT_EQ(request, "GET /info  "); // no token is sent to the other server

    bridge_.config.erase("bridge_port");
    bridge_.write_config();
    EXPECT_EQ(
        error_of(commands_.bridge_sync_now(context_)), "bridge_port not yet written - daemon may still be starting");
}

TEST_F(BridgeCommandsTest, SendNothingToAnotherUsersServer)
{
    if (geteuid() != 0)
        GTEST_SKIP() << "requires root";
    testing::ForeignServer foreign(R"({"name":"zelvik-bridge"})"); // it claims to be the bridge
    auto const url = bridge_url(std::uint16_t(foreign.port()), "/auth");
    EXPECT_EQ(error_of(post_loopback_raw(context_, url, json::Object())), "the server is user 54321");
    EXPECT_EQ(error_of(post_bridge_json(context_, url, "secret", json::Object())), "request: the server is user 54321");

    bridge_.config["bridge_port"] = foreign.port();
    bridge_.write_config();
    EXPECT_THAT(error_of(commands_.bridge_get_port(context_)), HasSubstr("is not the active Zelvik bridge"));
    EXPECT_FALSE(commands_.bridge_push_auth(context_, "secret", 1, 2, {}));
    EXPECT_THAT(foreign.requests.take(), IsEmpty());
}

TEST_F(BridgeCommandsTest, ForwardTheSignIn)
{
    bridge_.on_request("/auth", 200, R"({"ok":true,"tenant_id":7})");
    auto const reply = commands_.bridge_push_auth(context_, "a<b", 7, 4294967295, "").value();
    EXPECT_EQ(json::encode(reply), R"({"ok":true,"tenant_id":7})");
    EXPECT_TRUE(commands_.bridge_push_auth(context_, "", 7, 8, {}));
    EXPECT_THAT(bridge_.requests.take(),
        ElementsAre("GET /info  ",
            R"(POST /auth {"access_token":"a\u003cb","api_base":"","tenant_id":7,"user_id":4294967295} )",
            "GET /info  ", R"(POST /auth {"access_token":"","tenant_id":7,"user_id":8} )"));

    bridge_.on_request("/auth", 400, "bad JSON: unexpected end");
    EXPECT_THAT(error_of(commands_.bridge_push_auth(context_, "", 7, 8, {})), StartsWith("parse response: "));
}

TEST_F(BridgeCommandsTest, ReturnAFailedSyncAsAResult)
{
    bridge_.on_request("/sync", 206, R"({"documents":{"count":0,"error":"offline"}})");
    EXPECT_EQ(
        json::encode(commands_.bridge_sync_now(context_).value()), R"({"documents":{"count":0,"error":"offline"}})");
    EXPECT_THAT(bridge_.requests.take(), ElementsAre("GET /info  ", "POST /sync {} "));
}

TEST_F(BridgeCommandsTest, SendTheAccessTokenForRemoteAccess)
{
    bridge_.on_request("/remote-host/access", 200, R"({"enabled":true})");
    bridge_.on_request("/remote-host/approve", 409, R"({"error":"remote access is disabled on this desktop"})");
    EXPECT_EQ(json::encode(commands_.bridge_set_remote_access(context_, true).value()), R"({"enabled":true})");
    EXPECT_EQ(error_of(commands_.bridge_approve_remote_host(context_, 5)), "bridge HTTP 409 Conflict");
    EXPECT_THAT(bridge_.requests.take(),
        ElementsAre("GET /info  ", R"(POST /remote-host/access {"enabled":true} Bearer signed-in)", "GET /info  ",
            R"(POST /remote-host/approve {"host_id":5} Bearer signed-in)"));

    for (json::Value const& token : std::initializer_list<json::Value> { "", 7, nullptr }) {
        bridge_.config["access_token"] = token;
        bridge_.write_config();
        EXPECT_EQ(error_of(commands_.bridge_set_remote_access(context_, true)), "desktop bridge is not signed in yet");
    }
    ASSERT_TRUE(removeAll(bridge_.config_path));
    EXPECT_EQ(error_of(commands_.bridge_approve_remote_host(context_, 0)), "valid desktop host ID required");
    EXPECT_THAT(error_of(commands_.bridge_approve_remote_host(context_, 1)), StartsWith("read "));
    EXPECT_THAT(bridge_.requests.take(), IsEmpty());
}

TEST_F(BridgeCommandsTest, ReadTheRemoteAccessSettingFromTheConfig)
{
    for (auto const& [value, enabled] :
        std::initializer_list<std::pair<json::Value, bool>> { { true, true }, { false, false }, { "true", false } }) {
        bridge_.config["remote_access_enabled"] = value;
        bridge_.write_config();
        EXPECT_EQ(commands_.bridge_remote_access_enabled().value(), enabled);
    }
    EXPECT_THAT(bridge_.requests.take(), IsEmpty());
}

TEST_F(BridgeCommandsTest, FindTheBridgeExecutable)
{
    Path const adjacent = home_ / "program" / "zelvik-bridge";
    Path const packed = home_ / "program" / "binaries" / "zelvik-bridge";
    EXPECT_EQ(error_of(commands_.bridge_binary_path()),
        fmt::format("zelvik-bridge binary not found. Tried: {}; {}. Reinstall the desktop app or report this with your "
                    "install layout.",
            adjacent.native(), packed.native()));
    for (auto const& program : { packed, adjacent }) { // the one next to the shell takes precedence
        ASSERT_TRUE(makeFolder(program.parent_path(), Access::Private));
        ASSERT_TRUE(createFile(program, "", Access::Private));
        EXPECT_EQ(commands_.bridge_binary_path().value(), program);
    }
}

} // namespace
} // namespace zelvik
