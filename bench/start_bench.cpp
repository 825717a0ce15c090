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
    std::unique_ptr<Assistant> assistant; // its end isn't measured
    auto const time = timed([&] {
        if (auto started = Assistant::start(command)) {
            assistant = *std::move(started);
            reply = assistant->initialize();
        } else {
            reply = fail(started.error());
        }
    });
    TRY(std::move(reply));
    return time;
}

} // namespace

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
    auto const show = [&](char const* what, double time) {
        print({ what, asTime(time), asTime(median(peer)), "MCP server on Node.js", asTime(limit), time <= limit });
    };
    show("Start to first reply", median(next));
    show("The same in a new home", median(first));
    return {};
}

} // namespace zelvik::bench
