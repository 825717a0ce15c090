#include "benchmarks.h"
#include "figures.h"
#include "programs.h"
#include "testing/temporary_home.h"

namespace zelvik::bench {

namespace {

struct Request {
    std::string_view method;
    std::string_view parameters;
};

Result<> addRoundTrips(std::vector<double>& times, McpClient& client, Request const& request)
{
    for (int i = 0; i < 200; ++i) {
        Result<std::string> reply;
        times.push_back(timed([&] { reply = client.request(request.method, request.parameters); }));
        TRY(std::move(reply));
    }
    return {};
}

Result<> measureTools()
{
    testing::TemporaryHome const home;
    auto const ours = TRY(McpClient::start(bridge(home.path(), {})));
    auto const theirs = TRY(McpClient::start(node(exampleServer)));
    TRY(ours->initialize());
    TRY(theirs->initialize());

    struct {
        char const* title;
        Request ours;
        Request theirs;
    } const rows[] = {
        { "Round trip of tools/list", { "tools/list", "{}" }, { "tools/list", "{}" } },
        { "Round trip of a small tools/call", { "tools/call", R"({"name":"zelvik_list_spaces","arguments":{}})" },
            { "tools/call", R"({"name":"get_weather","arguments":{"city":"Ghent","country":"BE"}})" } },
    };
    for (auto const& [title, ourRequest, theirRequest] : rows) {
        std::vector<double> ourTimes, theirTimes;
        for (int round = 0; round < 10; ++round) {
            TRY(addRoundTrips(ourTimes, *ours, ourRequest));
            TRY(addRoundTrips(theirTimes, *theirs, theirRequest));
        }
        // Most of the time is spent waking threads: Zelvik's reader, its main thread and the client. Node.js has no
        // reader thread.
        auto const limit = 1.5 * median(theirTimes);
        print({ title, formatTime(median(ourTimes)), formatTime(median(theirTimes)), "MCP server on Node.js",
            "1.5 x = " + formatTime(limit), median(ourTimes) <= limit });
    }
    return {};
}

Benchmark const benchmark("tools", measureTools);

} // namespace

} // namespace zelvik::bench
