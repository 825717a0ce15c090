/*
 * Reads the resident memory of server processes: first that of an idle daemon, then what an open
 * event stream adds, both next to a Node.js server. For the streams, this program starts itself
 * again with the serve-streams subcommand, so the server's memory is read from a separate process
 * and the client sockets here don't count towards it. A stream counts as open once its first event
 * has arrived, and the handler then sleeps to keep it open.
 */
#include "base/log.h"
#include "benchmarks.h"
#include "figures.h"
#include "net/http_server.h"
#include "platform/socket.h"
#include "programs.h"
#include "testing/temporary_home.h"

namespace zelvik::bench {

using namespace std::chrono_literals;

namespace {

constexpr int streams = 1000;

Result<Socket> openStream(LocalServer const& server)
{
    auto const context = Context::background().withTimeout(10s);
    auto socket = TRY(Socket::connect(context, "127.0.0.1", server.port()));
    TRY(socket.write({ "GET /events HTTP/1.1\r\nHost: localhost\r\n\r\n" }));
    std::string received;
    // Searches all that was received so far, so a "data: " that is split over two reads is still
    // found.
    while (received.find("data: ") == std::string::npos) {
        char bytes[4096];
        auto const count = TRY(socket.read(bytes, sizeof bytes, context));
        if (count == 0)
            return fail("the stream ended after {}", received);
        received.append(bytes, count);
    }
    return socket;
}

// The memory that each open stream costs the server.
Result<double> kilobytesPerStream(LocalServer const& server)
{
    TRY(openStream(server)); // excludes one-time allocations
    auto const before = server.memory();
    std::vector<Socket> open;
    for (int i = 0; i < streams; ++i)
        open.push_back(TRY(openStream(server)));
    // `open` still holds the sockets here, so no stream has ended yet. Growth of 64,000 KB over
    // 1,000 streams gives 64 KB for each.
    return (server.memory() - before) / streams;
}

// Sends one event on each stream and then keeps it idle.
Result<> serveStreams(Arguments const&)
{
    auto const server = TRY(http::Server::listen(
        0,
        [](http::Request& request, http::Reply& reply) {
            reply.headers.set("Content-Type", "text/event-stream");
            if (http::writeSSE(reply, "", "{}"))
                (void)request.context.sleep(1h);
        },
        silentLog()));
    fmt::print("listening on http://127.0.0.1:{}\n", server->port());
    // Standard output is a pipe when LocalServer starts this, and a pipe is fully buffered.
    // Without the flush the address would stay in the buffer and start() would wait in vain.
    std::fflush(stdout);
    return server->serve();
}

Result<> measureMemory()
{
    testing::TemporaryHome const home;
    auto const daemon = TRY(LocalServer::start(bridge(home.path(), { "--mode", "daemon" })));
    auto const peer = TRY(LocalServer::start(node("http_server.js")));
    std::this_thread::sleep_for(1s); // until both are idle
    // The figure is in kilobytes: 20,480 KB become 20 MB.
    auto const idle = daemon->memory() / 1024;
    print({ "Memory of an idle daemon", fmt::format("{:.1f} MB", idle), fmt::format("{:.1f} MB", peer->memory() / 1024),
        "Node.js HTTP server", "20 MB", idle <= 20 });

    auto const server = TRY(LocalServer::start(subcommand({ "serve-streams" })));
    auto const ours = TRY(kilobytesPerStream(*server));
    auto const theirs = TRY(kilobytesPerStream(*peer));
    print({ fmt::format("Memory per idle event stream, {} open", streams), fmt::format("{:.1f} KB", ours),
        fmt::format("{:.1f} KB", theirs), "Node.js HTTP server", "64 KB", ours <= 64 });
    return {};
}

Benchmark const benchmark("memory", measureMemory);
Subcommand const serveStreamsCommand("serve-streams", serveStreams);

} // namespace

} // namespace zelvik::bench
