/*
 * Measures the time from the start of a process to its first reply, and prints the median beside
 * that of a Node.js server and a limit. One benchmark speaks MCP to the process, the other asks
 * for /health over HTTP. Each round starts both our program and the peer, so that a change in the
 * machine's load affects both. A start that fails in a round ends the benchmark with an error
 * instead of a figure.
 */
#include "benchmarks.h"
#include "figures.h"
#include "net/http_client.h"
#include "programs.h"
#include "testing/temporary_home.h"

namespace zelvik::bench {

namespace {

// From the start of the process to its first reply.
Result<double> firstReply(Command const& command)
{
    // Filled inside the timed part and checked after it, so that a failed start isn't counted as a
    // fast one.
    Result<std::string> reply;
    std::unique_ptr<McpClient> client; // declared here so that its exit isn't measured
    auto const time = timed([&] {
        if (auto started = McpClient::start(command)) {
            client = *std::move(started);
            reply = client->initialize();
        } else {
            reply = fail(started.error());
        }
    });
    TRY(std::move(reply));
    return time;
}

Result<> measureStart()
{
    testing::TemporaryHome const home;
    // Five rounds give 5 times for `first`, 20 for `next` and 5 for `peer`. The very first `next`
    // start finds an empty home too, but one value in 20 hardly moves the median.
    std::vector<double> first, next, peer;
    for (int round = 0; round < 5; ++round) {
        testing::TemporaryHome const newHome;
        first.push_back(TRY(firstReply(bridge(newHome.path(), {}))));
        for (int start = 0; start < 4; ++start)
            next.push_back(TRY(firstReply(bridge(home.path(), {}))));
        peer.push_back(TRY(firstReply(node(exampleServer))));
    }
    // The peer's median is only shown for comparison; the limit alone decides the result.
    auto const show = [&](char const* title, double time, double limit) {
        print({ title, formatTime(time), formatTime(median(peer)), "MCP server on Node.js", formatTime(limit),
            time <= limit });
    };
    show("Start to first reply", median(next), 15);
    show("Start to first reply, new home folder", median(first), 30); // creates the keys and the database
    return {};
}

// From the start of the process to its reply to GET /health.
Result<double> firstHealth(Command const& command)
{
    Result<http::ClientResponse> reply;
    std::unique_ptr<LocalServer> server; // declared here so that its exit isn't measured
    auto const time = timed([&] {
        auto started = LocalServer::start(command);
        if (started) {
            server = *std::move(started);
            reply = http::send(Context::background(), { .url = server->url("/health") });
        } else {
            reply = fail(started.error());
        }
    });
    TRY(std::move(reply));
    return time;
}

Result<> measureDaemonStart()
{
    testing::TemporaryHome const home, homeWithTools;
    TRY(makeFolder(homeWithTools / "bin", Access::Private));
    // Each of these takes 5 seconds to answer anything. If the daemon waited for even one before
    // its first reply, the time would be about a hundred times the limit of 50 ms.
    for (auto const* tool : { "claude", "codex", "cursor-agent", "opencode" }) {
        auto const program = homeWithTools / "bin" / tool;
        TRY(createFile(program, "#!/bin/sh\nexec /bin/sleep 5\n", Access::Private));
        // A script can't be started without the permission to execute it.
        std::filesystem::permissions(program, std::filesystem::perms::owner_all);
    }

    // Port 0 lets the system pick a free port, so a start can't fail because an earlier daemon's
    // port is still taken.
    auto const daemon = [](Path const& path) { return bridge(path, { "--mode", "daemon", "--port", "0" }); };
    (void)firstHealth(daemon(home.path())); // loads the HTTP client
    std::vector<double> without, with, peer;
    for (int round = 0; round < 10; ++round) {
        without.push_back(TRY(firstHealth(daemon(home.path()))));
        with.push_back(TRY(firstHealth(daemon(homeWithTools.path()))));
        peer.push_back(TRY(firstHealth(node("http_server.js"))));
    }
    constexpr double limit = 50;
    auto const show = [&](char const* title, double time) {
        print({ title, formatTime(time), formatTime(median(peer)), "Node.js HTTP server", formatTime(limit),
            time <= limit });
    };
    show("Daemon start to first /health", median(without));
    show("Daemon start, 4 slow coding tools installed", median(with));
    return {};
}

Benchmark const benchmark("start", measureStart);
Benchmark const daemonBenchmark("daemon-start", measureDaemonStart);

} // namespace

} // namespace zelvik::bench
