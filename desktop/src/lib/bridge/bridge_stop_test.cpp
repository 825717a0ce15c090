#include "lib/bridge/bridge_stop.h"

#include "lib/bridge/test_bridge.h"
#include "testing/temporary_home.h"
#include "testing/test_clock.h"

#include <future>
#include <gmock/gmock.h>

namespace zelvik {
namespace {

using namespace std::chrono_literals;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

class StopBridgeGracefully : public ::testing::Test {
protected:
    bool stop() { return stop_bridge_gracefully(bridge_.config_path, clock_); }

    testing::TemporaryHome home_;
    testing::TestBridge bridge_ { home_.path() };
    testing::TestClock clock_;
};

TEST_F(StopBridgeGracefully, WaitsUntilThePortIsClosed)
{
    bridge_.on_request("/internal/shutdown", 202, R"({"ok":true})");
    auto stopped = std::async(std::launch::async, [&] { return stop(); });
    EXPECT_EQ(clock_.waitForSleeper(), 100ms);
    clock_.advance(100ms);
    EXPECT_EQ(clock_.waitForSleeper(), 100ms);
    bridge_.stop_soon();
    while (stopped.wait_for(1ms) != std::future_status::ready)
        clock_.advance(1ms);
    EXPECT_TRUE(stopped.get());
}

TEST_F(StopBridgeGracefully, GivesUpWhenThePortStaysOpen)
{
    bridge_.on_request("/internal/shutdown", 202, R"({"ok":true})");
    auto stopped = std::async(std::launch::async, [&] { return stop(); });
    EXPECT_EQ(clock_.waitForSleeper(), 100ms);
    clock_.advance(5s);
    EXPECT_FALSE(stopped.get());
}

TEST_F(StopBridgeGracefully, FailsImmediatelyWhenTheBridgeRefuses)
{
    bridge_.on_request("/internal/shutdown", 403, R"({"error":"forbidden"})");
    EXPECT_FALSE(stop());
}

TEST_F(StopBridgeGracefully, ToleratesASlowInfoResponse)
{
    bridge_.on_request("/info", [](http::Request& request, http::Reply& reply) {
        (void)request.context.sleep(700ms);
        reply.send(200, R"({"name":"zelvik-bridge"})");
    });
    (void)stop();
    EXPECT_THAT(bridge_.requests.take(), Contains("POST /internal/shutdown {} Bearer stop-it"));
}

TEST_F(StopBridgeGracefully, SendsTheTokenOnlyToTheBridge)
{
    bridge_.on_request("/info", 200, R"({"name":"something else"})");
    EXPECT_FALSE(stop());
    EXPECT_THAT(bridge_.requests.take(), ElementsAre("GET /info  "));

    for (auto const& [key, value] : std::initializer_list<std::pair<std::string, json::Value>> {
             { "bridge_port", bridge_.port() + 65536 }, // the same port if truncated to 16 bits
             { "bridge_port", std::to_string(bridge_.port()) },
             { "shutdown_token", "" },
             { "shutdown_token", 7 },
         }) {
        auto const before = std::exchange(bridge_.config[key], value);
        bridge_.write_config();
        EXPECT_FALSE(stop());
        bridge_.config[key] = before;
    }
    ASSERT_TRUE(removeAll(bridge_.config_path));
    EXPECT_FALSE(stop());
    EXPECT_THAT(bridge_.requests.take(), IsEmpty());
}

} // namespace
} // namespace zelvik
