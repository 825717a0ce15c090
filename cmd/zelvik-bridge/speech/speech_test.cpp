// The routes and sockets, over a real HTTP server and the fake whisper-server.

#include "speech/speech.h"

#include "net/http_server.h"
#include "net/loopback_port.h"
#include "net/websocket.h"
#include "testing/environment_variable.h"
#include "testing/fake_model.h"
#include "testing/recorded_log.h"
#include "testing/temporary_home.h"
#include "testing/test_clock.h"

#include <future>
#include <gmock/gmock.h>
#include <thread>

namespace zelvik::speech {
namespace {

using namespace std::chrono_literals;
using ::testing::EndsWith;
using testing::FakeModel;
using ::testing::StartsWith;

constexpr auto pageOrigin = "zelvik-app://localhost";

// An ingest message with loud audio.
std::string sound(char channel, std::size_t milliseconds)
{
    return channel + std::string(milliseconds * 32, '\x20');
}

class SpeechTest : public ::testing::Test {
protected:
    SpeechTest() { speech.registerRoutes(routes); }
    ~SpeechTest() override { server->shutdown({}); }

    // Returns the status and the body: "404 not found". A JSON error is shown as its message.
    std::string call(
        std::string method, std::string const& target, std::string body = "", std::string origin = pageOrigin)
    {
        http::Request request(std::move(method), target, std::move(body));
        request.headers.set("Origin", std::move(origin));
        http::RecordedReply reply;
        routes.serve(request, reply);
        auto const response = json::decode(reply.body).value_or(nullptr);
        return fmt::format("{} {}", reply.status(), response.find("error") ? response.textAt("error") : reply.body);
    }

    std::string create(std::string_view model = "base", std::string_view continued = "")
    {
        auto const response = call("POST", "/transcribe/session",
            fmt::format(R"({{"channels": [" mic ", "system"], "Model": "{}", "Continues": "{}"}})", model, continued));
        if (!response.starts_with("200"))
            return response;
        auto const session = json::decode(response.substr(4)).value();
        id = session.textAt("SessionID");
        pin = session.textAt("Pin");
        return "200";
    }

    std::string socketPath(std::string_view name)
    {
        return fmt::format("/transcribe/{}?session={}&pin={}", name, id, pin);
    }
    std::string stopPath() { return fmt::format("/transcribe/session/{}/stop", id); }

    std::unique_ptr<http::WebSocket> connect(std::string_view name)
    {
        return http::connectWebSocket(context, fmt::format("ws://127.0.0.1:{}{}", server->port(), socketPath(name)))
            .value();
    }

    // Connects, and waits for the first event, which shows that the handler has subscribed.
    std::unique_ptr<http::WebSocket> subscribe()
    {
        auto events = connect("events");
        EXPECT_EQ(events->receive(context).value().data, R"({"Type":"status","StartMs":0,"EndMs":0,"State":"ready"})");
        return events;
    }

    // The text of the next segment, or "segment-error", or "done".
    std::string nextResult(http::WebSocket& events)
    {
        while (true) {
            auto const event = json::decode<transcribeEvent>(events.receive(context).value().data).value();
            if (event.Type == "segment")
                return fmt::format("{} {}: {}", event.Channel, event.StartMs, event.Text);
            if (event.Type == "done" || event.State == "segment-error")
                return event.Type == "done" ? event.Type : event.State;
        }
    }

    std::string closeReason(http::WebSocket& socket) { return socket.receive(context).error().text(); }

    void serve(http::Request& request, http::Reply& reply)
    {
        if (request.path == "/transcribe/events") // the WebSocket client sends no origin
            request.headers.set("Origin", pageOrigin);
        routes.serve(request, reply);
    }

    testing::TemporaryHome const home;
    testing::EnvironmentVariable const path { "PATH", home.path() };
    testing::EnvironmentVariable const engines { "WHISPER_DIR", testing::fakeEnginesFolder() };
    FakeModel const base { home / "base.bin" };
    Context const context = Context::background().withTimeout(100s);
    testing::TestClock clock;
    testing::RecordedLog log;
    Tasks tasks { Context::background(), log };
    ListModels const listModels = [this] { return llmserver::ListInstalled({ { home.path() } }); };
    Speech speech { listModels, tasks, log, clock };
    api::RouteTable routes;
    std::unique_ptr<http::Server> const server
        = http::Server::listen(0, std::bind_front(&SpeechTest::serve, this), log).value();
    std::jthread const serving { [this] { (void)server->serve(); } };
    std::string id;
    std::string pin;
};

TEST_F(SpeechTest, AudioBecomesEventsAndALateSubscriberGetsThemAll)
{
    ASSERT_EQ(create(), "200");
    EXPECT_EQ(id.size() + pin.size(), 128u);
    auto const early = subscribe();
    auto const ingest = connect("ingest");
    for (auto const& ignored :
        { sound(5, 9000), sound(-1, 9000), std::string("\0x", 2), std::string(), std::string("end") })
        ASSERT_TRUE(ingest->sendBinary(ignored));
    ASSERT_TRUE(ingest->sendText("hello"));
    ASSERT_TRUE(ingest->sendBinary(sound(1, 8500) + "x"));
    EXPECT_EQ(nextResult(*early), "system 0: Sound for 8000 ms.");

    auto const late = subscribe();
    EXPECT_EQ(late->receive(context).value().data, R"({"Type":"status","StartMs":0,"EndMs":0,"State":"transcribing"})");
    EXPECT_EQ(late->receive(context).value().data,
        R"({"Type":"status","Channel":"system","StartMs":0,"EndMs":8000,"State":"transcribing"})");
    EXPECT_EQ(late->receive(context).value().data,
        R"({"Type":"segment","Channel":"system","StartMs":0,"EndMs":8000,"Text":"Sound for 8000 ms."})");

    ASSERT_TRUE(ingest->sendBinary(sound(0, 300)));
    ASSERT_TRUE(ingest->sendText(" end "));
    EXPECT_THAT(closeReason(*ingest), EndsWith(R"(1000 "ended")"));
    for (auto* events : { early.get(), late.get() }) {
        EXPECT_EQ(nextResult(*events), "mic 0: Sound for 300 ms.");
        EXPECT_EQ(nextResult(*events), "system 8000: Sound for 500 ms.");
        EXPECT_EQ(nextResult(*events), "done");
        EXPECT_THAT(closeReason(*events), EndsWith(R"(1000 "done")"));
    }
}

TEST_F(SpeechTest, BadCreateRequestsAreRefusedAndBlockNothing)
{
    FakeModel const chat(home / "chat.gguf");
    FakeModel const bad(home / "bad.bin", { .exitStatus = 1 });
    std::pair<char const*, char const*> const cases[] = {
        { "{", "400 invalid JSON: " },
        { R"({"Channels": "mic"})", "400 invalid JSON: " },
        { "{}", "400 channels must have 1 to 2 entries" },
        { R"({"Channels": ["a", "b", "c"]})", "400 channels must have 1 to 2 entries" },
        { R"({"Channels": ["a", " "]})", "400 channel names must be 1 to 16 characters" },
        { R"({"Channels": ["12345678901234567"]})", "400 channel names must be 1 to 16 characters" },
        { R"({"Channels": ["1234567890123456"], "Model": "Base"})", "404 model not installed: Base" },
        { R"({"Channels": ["a"], "Model": "chat"})", "400 model chat is not a speech model" },
        { R"({"Channels": ["a"], "Model": "bad"})", "502 start whisper-server: whisper-server failed to become ready" },
    };
    for (auto const& [body, response] : cases)
        EXPECT_THAT(call("POST", "/transcribe/session", body), StartsWith(response)) << body;
    EXPECT_EQ(call("GET", "/transcribe/session"), "405 POST only");
    EXPECT_EQ(call("GET", "/transcribe/session", "", ""), "405 POST only");
    EXPECT_EQ(call("POST", "/transcribe/session", "{}", ""), "403 origin not allowed");
    EXPECT_EQ(create(), "200");
}

TEST_F(SpeechTest, AMissingServerProgramHasItsOwnMessage)
{
    testing::EnvironmentVariable const none("WHISPER_DIR", "");
    Speech without(listModels, tasks, log);
    routes = api::RouteTable();
    without.registerRoutes(routes);
    EXPECT_EQ(create(), "502 This installation is missing the transcription engine. Reinstall Zelvik to restore it.");
}

TEST_F(SpeechTest, OnlyOneSessionExistsAtATime)
{
    FakeModel const slow(home / "slow.bin", { .readyWhenFile = home / "go" });
    auto creating = std::async(std::launch::async, [&] { return create("slow"); });
    EXPECT_TRUE(slow.waitForStarts(1));
    EXPECT_EQ(create(), "409 a transcription session is already active");
    ASSERT_TRUE(createFile(home / "go", "", Access::Private));
    ASSERT_EQ(creating.get(), "200");
    auto const events = subscribe();
    EXPECT_EQ(create(), "409 a transcription session is already active");

    EXPECT_EQ(call("POST", stopPath() + "/?pin=" + pin, "not JSON", ""), "200 {\"ok\":true}\n");
    EXPECT_EQ(nextResult(*events), "done");
    auto const oldPath = socketPath("events");
    EXPECT_EQ(create(), "200");
    EXPECT_THAT(call("GET", oldPath), StartsWith("404"));
}

TEST_F(SpeechTest, ARecordingGoesOnInANewSessionWhileTheOldOneFinishes)
{
    FakeModel const slow(home / "slow.bin",
        { .responses = { { .steps = { { .waitForFile = home / "go", .content = "The last words." } } } } });
    ASSERT_EQ(create("slow"), "200");
    auto const oldID = id;
    auto const oldEvents = subscribe();
    auto const oldIngest = connect("ingest");
    ASSERT_TRUE(oldIngest->sendBinary(sound(0, 9000)));
    ASSERT_TRUE(slow.waitForRequests(1));
    EXPECT_EQ(create(), "409 a transcription session is already active");

    ASSERT_EQ(create("base", oldID), "200");
    auto const events = subscribe();
    auto const ingest = connect("ingest");
    ASSERT_TRUE(oldIngest->sendText("end"));
    ASSERT_TRUE(ingest->sendBinary(sound(0, 8000)));
    EXPECT_EQ(nextResult(*events), "mic 0: Sound for 8000 ms.");
    EXPECT_EQ(create("base", oldID), "409 a transcription session is already active") << "it is continued already";

    ASSERT_TRUE(createFile(home / "go", "", Access::Private));
    EXPECT_EQ(nextResult(*oldEvents), "mic 0: The last words.");
    EXPECT_EQ(nextResult(*oldEvents), "mic 8000: Sound for 1000 ms.");
    EXPECT_EQ(nextResult(*oldEvents), "done");
    ASSERT_TRUE(ingest->sendBinary(sound(0, 8000)));
    EXPECT_EQ(nextResult(*events), "mic 8000: Sound for 8000 ms.");
}

TEST_F(SpeechTest, StopAndTheSocketsRequireIdAndPin)
{
    ASSERT_EQ(create(), "200");
    std::string const mismatch = " session not found or pin mismatch";
    auto const pinBody = fmt::format(R"({{"Pin": "{}"}})", pin);
    EXPECT_EQ(call("POST", stopPath()), "403" + mismatch);
    EXPECT_EQ(call("POST", stopPath() + "?pin=" + pin, R"({"Pin": "wrong"})"), "403" + mismatch);
    EXPECT_EQ(call("POST", "/transcribe/session/other/stop", pinBody), "404" + mismatch);
    EXPECT_EQ(call("GET", stopPath()), "405 POST only");
    for (auto const& other : { std::string(), id, id + "/pause", id + "/stop/now" })
        EXPECT_EQ(call("GET", "/transcribe/session/" + other), "404 not found");

    for (auto const name : { "ingest", "events" }) {
        EXPECT_EQ(call("POST", socketPath(name)), "405 GET only");
        EXPECT_EQ(call("GET", socketPath(name) + "0"), "403" + mismatch + "\n");
        EXPECT_EQ(call("GET", fmt::format("/transcribe/{}?pin={}", name, pin)), "404" + mismatch + "\n");
    }
    EXPECT_EQ(call("GET", "/transcribe/events", "", ""), "403 origin not allowed\n");
    EXPECT_EQ(call("GET", socketPath("events"), "", ""), "403 origin not allowed\n");
    EXPECT_THAT(call("POST", stopPath(), pinBody), StartsWith("200"));
}

TEST_F(SpeechTest, ALostOrOversizedIngestSocketEndsTheSessionAfterItsAudio)
{
    for (bool const oversized : { false, true }) {
        ASSERT_EQ(create(), "200");
        auto const events = subscribe();
        auto ingest = connect("ingest");
        ASSERT_TRUE(ingest->sendBinary(sound(0, 400)));
        if (oversized) {
            (void)ingest->sendBinary(std::string((1 << 20) + 1, '\0'));
            EXPECT_EQ(ingest->receive(context).error().code(), 1009);
        }
        ingest = nullptr;
        EXPECT_EQ(nextResult(*events), "mic 0: Sound for 400 ms.");
        EXPECT_EQ(nextResult(*events), "done");
    }
}

TEST_F(SpeechTest, ASegmentIsTriedOnceMoreWhenItsServerDies)
{
    testing::ModelResponse const crash { .steps = { { .crash = true } } };
    testing::ModelResponse const error { .body = R"({"error":"failed to process audio"})" };
    testing::ModelResponse const words { .steps = { { .content = " First words." } } };
    FakeModel const fragile(home / "fragile.bin", { .responses = { crash, words, crash, crash, error } });
    ASSERT_EQ(create("fragile"), "200");
    auto const events = subscribe();
    auto const ingest = connect("ingest");
    ASSERT_TRUE(ingest->sendBinary(sound(0, 32'000)));
    EXPECT_EQ(nextResult(*events), "mic 0: First words.");
    EXPECT_EQ(nextResult(*events), "segment-error") << "it killed the server twice";
    EXPECT_EQ(nextResult(*events), "segment-error") << "an error with status 200";
    EXPECT_EQ(nextResult(*events), "mic 24000: Sound for 8000 ms.");
    EXPECT_EQ(fragile.starts().size(), 4u);
    EXPECT_EQ(fragile.requests().size(), 6u);
}

TEST_F(SpeechTest, ASessionWhosePageHasGoneIsGivenUpForTheNextOne)
{
    FakeModel const stuck(home / "stuck.bin", { .responses = { { .steps = { { .hang = true } } } } });
    ASSERT_EQ(create("stuck"), "200");
    auto events = subscribe();
    auto ingest = connect("ingest");
    ASSERT_TRUE(ingest->sendBinary(sound(0, 9000)));
    ASSERT_TRUE(stuck.waitForRequests(1));
    EXPECT_EQ(create(), "409 a transcription session is already active");
    ingest = nullptr;
    events = nullptr;
    std::string created;
    while ((created = create()).starts_with("409")) // until both disconnections have been noticed
        ASSERT_TRUE(context.sleep(1ms));
    EXPECT_EQ(created, "200");
    EXPECT_EQ(create(), "409 a transcription session is already active") << "its page may still connect";
    clock.advance(30s);
    EXPECT_EQ(create(), "200");
}

TEST_F(SpeechTest, TheServerStaysDuringASilentSessionAndIsStoppedAfterIt)
{
    ASSERT_EQ(create(), "200");
    auto const events = subscribe();
    auto const ingest = connect("ingest");
    ASSERT_TRUE(ingest->sendBinary(sound(0, 8000)));
    EXPECT_EQ(nextResult(*events), "mic 0: Sound for 8000 ms.");
    auto const sweep = [&] {
        while (clock.waitForSleeper() != 60s)
            std::this_thread::yield();
        clock.advance(10min);
    };
    sweep();
    sweep();
    EXPECT_EQ(base.runningServers(), 1);

    ASSERT_TRUE(ingest->sendText("end"));
    EXPECT_EQ(nextResult(*events), "done");
    while (!call("POST", stopPath()).starts_with("404"))
        ASSERT_TRUE(context.sleep(1ms));
    sweep();
    EXPECT_TRUE(base.waitForRunningServers(0));
}

TEST_F(SpeechTest, ShutdownAbandonsTheSegmentAndStopsTheServer)
{
    FakeModel const stuck(home / "stuck.bin", { .responses = { { .steps = { { .hang = true } } } } });
    ASSERT_EQ(create("stuck"), "200");
    auto const events = subscribe();
    auto const ingest = connect("ingest");
    ASSERT_TRUE(ingest->sendBinary(sound(0, 9000)));
    ASSERT_TRUE(stuck.waitForRequests(1));

    speech.Shutdown();
    EXPECT_EQ(stuck.runningServers(), 0);
    EXPECT_EQ(nextResult(*events), "done");
    ASSERT_TRUE(ingest->sendBinary(sound(0, 10)));
    EXPECT_THAT(closeReason(*ingest), EndsWith(R"(1000 "session finished")"));
    EXPECT_EQ(create(), "503 the bridge is shutting down");
}

TEST_F(SpeechTest, ShutdownEndsTheWaitForAStartingServer)
{
    FakeModel const stuck(home / "stuck.bin", { .neverReady = true });
    auto creating = std::async(std::launch::async, [&] { return create("stuck"); });
    EXPECT_TRUE(stuck.waitForStarts(1));
    speech.Shutdown();
    EXPECT_EQ(creating.get(), "503 the bridge is shutting down");
    EXPECT_EQ(stuck.runningServers(), 0);
}

} // namespace
} // namespace zelvik::speech
