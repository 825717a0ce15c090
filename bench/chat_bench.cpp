/*
 * Measures how fast the daemon passes on the streamed answers of a fake model, and how much
 * clients that attach to a conversation slow its generation down. Both measurements start a
 * ChatDaemon in a temporary home, time readAnswer(), and print medians beside a baseline: the
 * model's server read directly, or the same generation with nobody attached. In the second one a
 * gate file holds the model back until the clients are attached. An answer that lacks frames ends
 * the measurement with an error, so no figure comes from a partial answer.
 */
#include "benchmarks.h"
#include "core/config_file.h"
#include "figures.h"
#include "llmserver/chat_client.h"
#include "platform/socket.h"
#include "programs.h"
#include "testing/fake_model.h"
#include "testing/temporary_home.h"

#include <future>

namespace zelvik::bench {

using namespace std::chrono_literals;

namespace {

constexpr int rounds = 5;

// A daemon that serves the legacy chat with a fake model. The model gives the same response to every request.
class ChatDaemon {
public:
    ChatDaemon(Path const& home, std::vector<testing::ModelStep> steps)
        : home_(home)
        , model_(home / "models/fake.gguf", { .responses = { { .steps = std::move(steps) } }, .repeatLast = true })
    {
    }

    Result<> start()
    {
        Config const config { .local_model_engine = "cpu", .local_data_dir = home_ };
        TRY(createFile(home_ / "config.json", json::encode(config), Access::Private));
        auto command = bridge(home_, { "--mode", "daemon", "--config", home_ / "config.json" });
        command.environment.push_back("ZELVIK_AI_RUNTIME_GENERATION=legacy");
        command.environment.push_back("LLAMA_DIR=" + testing::fakeEnginesFolder().string());
        daemon_ = TRY(LocalServer::start(command));
        // modelUrl() reads the last recorded start of the model's server, so start() succeeds only
        // once there is one.
        if (!model_.waitForStarts(1))
            return fail("the daemon did not start the model's server");
        return {};
    }

    int port() const { return daemon_->port(); }
    std::string url() const { return daemon_->url(""); }
    // Leads around the daemon, straight to the model's server, by the port and path prefix that
    // the daemon started it with. Call it only after start() has succeeded, because back() needs
    // at least one recorded start.
    std::string modelUrl() const
    {
        auto const server = model_.starts().back();
        return fmt::format("http://127.0.0.1:{}{}", server.port, server.environment.at("LLAMA_ARG_API_PREFIX"));
    }
    testing::FakeModel const& model() const { return model_; }

private:
    Path const home_;
    testing::FakeModel const model_;
    // Declared last and so destroyed first: the daemon is gone before the fake model that it uses.
    std::unique_ptr<LocalServer> daemon_;
};

// Requests a streamed answer and parses every frame.
Result<> readAnswer(std::string const& baseURL, std::string_view conversation, int expectedFrames)
{
    int frames = 0;
    auto const count = [&](llmserver::oaiStreamChunk const& chunk) {
        // Adds 0 or 1. Chunks without choices or with empty content carry no text and don't count
        // as frames.
        frames += !chunk.choices.empty() && !chunk.choices.front().delta.content.empty();
    };
    json::Object const body { { "model", "fake" }, { "stream", true }, { "conversation_id", conversation } };
    auto const response = TRY(llmserver::streamLLM(Context::background(), baseURL, json::encode(body), count));
    if (frames != expectedFrames)
        return fail(
            "{} of {} frames arrived (HTTP {} {})", frames, expectedFrames, response.status, response.errorBody);
    return {};
}

Result<> measureStreaming()
{
    constexpr int frames = 50'000;
    testing::TemporaryHome const home;
    ChatDaemon daemon(home.path(), { { .content = " token", .repeat = frames } });
    TRY(daemon.start());
    auto const framesPerSecond = [](std::string const& baseURL, std::string_view conversation) -> Result<double> {
        Result<> read;
        // The result leaves the timed function through a variable, so that a failure is reported
        // and not timed. As an example, 50,000 frames in 2,000 ms are 50,000 / 2,000 * 1000 =
        // 25,000 frames/s.
        auto const milliseconds = timed([&] { read = readAnswer(baseURL, conversation, frames); });
        TRY(read);
        return frames / milliseconds * 1000;
    };

    TRY(framesPerSecond(daemon.url(), "")); // waits until the server is ready
    std::vector<double> direct, plain, durable;
    for (int round = 0; round < rounds; ++round) {
        direct.push_back(TRY(framesPerSecond(daemon.modelUrl(), "")));
        plain.push_back(TRY(framesPerSecond(daemon.url(), "")));
        durable.push_back(TRY(framesPerSecond(daemon.url(), "7")));
    }
    auto const rate = [](double perSecond) { return fmt::format("{:.0f} frames/s", perSecond); };
    // The daemon may halve the direct rate: at 30,000 frames/s directly, 15,000 through the daemon
    // still pass.
    auto const limit = median(direct) / 2;
    for (auto const& [name, ours] : { std::pair("Streamed legacy chat", median(plain)),
             std::pair("Streamed legacy chat in a conversation", median(durable)) })
        print({ name, rate(ours), rate(median(direct)), "the fake server directly", "0.5 x = " + rate(limit),
            ours >= limit });
    return {};
}

// Returns when the response has begun, and so the client is subscribed.
Result<Socket> attach(int port)
{
    auto socket = TRY(Socket::connect(Context::background(), "127.0.0.1", port));
    // HTTP/1.0 has no chunked coding, and the end of the connection marks the end of the response,
    // which bytesUntilEnd() relies on. The byte read below is missing from its count, but the rest
    // of the header is included.
    TRY(socket.write({ "GET /chat/attach?conversationId=7 HTTP/1.0\r\nHost: localhost\r\n\r\n" }));
    char first;
    TRY(socket.read(&first, 1, Context::background().withTimeout(30s)));
    return socket;
}

std::size_t bytesUntilEnd(Socket socket)
{
    auto const context = Context::background().withTimeout(60s);
    std::size_t total = 0;
    char buffer[32 << 10];
    // A failed read or a timeout counts as the end too, so a broken connection shows up as a total
    // that is too small.
    while (auto const size = socket.read(buffer, sizeof buffer, context).value_or(0))
        total += size;
    return total;
}

// 200 frames a second, which is faster than a local model, and more bytes in all than the buffers of a client that
// doesn't read can hold.
constexpr int pacedFrames = 800;
// 800 frames of 8,192 bytes are 6,553,600 bytes. With a pause of 5 ms for each frame, an answer
// takes about 4 seconds or more.
constexpr std::size_t pacedFrameSize = 8 << 10;

// The time from opening the gate until the requesting client has the whole answer. One attached client doesn't read.
Result<double> timeGeneration(ChatDaemon const& daemon, Path const& gate, int attachedClients)
{
    // The gate of the previous call is still there. If it stayed, the model would not wait, and
    // frames would flow before the clients are attached.
    TRY(removeAll(gate));
    // The model keeps the requests of earlier rounds, so wait for one more than it has now.
    auto const earlierRequests = daemon.model().requests().size();
    auto answer = std::async(std::launch::async, readAnswer, daemon.url(), "7", pacedFrames);
    if (!daemon.model().waitForRequests(earlierRequests + 1))
        return fail("the request did not reach the model");

    std::optional<Socket> stalled;
    std::vector<std::future<std::size_t>> readers;
    if (attachedClients > 0)
        stalled.emplace(TRY(attach(daemon.port())));
    // Starts at 1 because the stalled client is one of the attached: 100 clients are 1 that
    // doesn't read and 99 that do.
    for (int i = 1; i < attachedClients; ++i)
        readers.push_back(std::async(std::launch::async, bytesUntilEnd, TRY(attach(daemon.port()))));

    TRY(createFile(gate, "", Access::Private));
    auto const milliseconds = timed([&] { answer.wait(); });
    TRY(answer.get());
    for (auto& reader : readers) {
        if (reader.get() < pacedFrames * pacedFrameSize)
            return fail("a client that reads has missed frames");
    }
    // Read only now, after the timing, this client gets what was buffered for it. If that were the
    // whole answer, its connection would never have filled up, and the round would say nothing
    // about a blocked client.
    if (stalled && bytesUntilEnd(*std::move(stalled)) >= pacedFrames * pacedFrameSize)
        return fail("the client that doesn't read was never blocked");
    return milliseconds;
}

Result<> measureAttachedClients()
{
    testing::TemporaryHome const home;
    auto const gate = home / "gate";
    // The first step sends nothing until the gate exists. The second then sends the paced frames
    // that timeGeneration() expects, so both must use the same constants.
    ChatDaemon daemon(home.path(),
        { { .waitForFile = gate },
            { .pauseMs = 5, .content = std::string(pacedFrameSize, 'x'), .repeat = pacedFrames } });
    TRY(daemon.start());
    std::vector<double> attached, alone;
    for (int round = 0; round < 3; ++round) {
        alone.push_back(TRY(timeGeneration(daemon, gate, 0)));
        attached.push_back(TRY(timeGeneration(daemon, gate, 100)));
    }
    // If the generation takes 4.0 s alone, it may take up to 5.0 s with the clients attached.
    auto const limit = 1.25 * median(alone);
    print({ "Generation with 100 attached clients, one not reading", formatTime(median(attached)),
        formatTime(median(alone)), "no attached client", "1.25 x = " + formatTime(limit), median(attached) <= limit });
    return {};
}

Benchmark const streamingBenchmark("chat", measureStreaming);
Benchmark const attachBenchmark("attach", measureAttachedClients);

} // namespace

} // namespace zelvik::bench
