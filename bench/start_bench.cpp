#include "benchmarks.h"
#include "figures.h"
#include "programs.h"
#include "testing/temporary_home.h"

namespace zelvik::bench {

namespace {

// From the start of the process to its first reply.
Result<double> firstReply(Command const& command)
{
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
    std::vector<double> first, next, peer;
    for (int round = 0; round < 5; ++round) {
        testing::TemporaryHome const newHome;
        first.push_back(TRY(firstReply(bridge(newHome.path(), {}))));
        for (int start = 0; start < 4; ++start)
            next.push_back(TRY(firstReply(bridge(home.path(), {}))));
        peer.push_back(TRY(firstReply(node(exampleServer))));
    }
    constexpr double limit = 30;
    auto const show = [&](char const* title, double time) {
        print({ title, formatTime(time), formatTime(median(peer)), "MCP server on Node.js", formatTime(limit),
            time <= limit });
    };
    show("Start to first reply", median(next));
    show("Start to first reply, new home folder", median(first));
    return {};
}

Benchmark const benchmark("start", measureStart);

} // namespace

} // namespace zelvik::bench
