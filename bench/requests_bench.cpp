#include "benchmarks.h"
#include "figures.h"
#include "programs.h"
#include "testing/temporary_home.h"

namespace zelvik::bench {

namespace {

// What a server answers in a second over that many connections, as wrk counts it. One thread of wrk can't ask as fast
// as the daemon answers.
Result<double> requestsPerSecond(std::string const& url, int connections)
{
    auto const output = TRY(outputOf({ .program = "wrk",
        .arguments = { "--threads", connections > 1 ? "4" : "1", "--connections", std::to_string(connections),
            "--duration", "1s", url } }));
    constexpr std::string_view label = "Requests/sec:";
    auto const at = output.find(label);
    if (at == std::string::npos || output.find("errors") != std::string::npos
        || output.find("Non-2xx") != std::string::npos)
        return fail("wrk reports {}", output);
    return std::atof(output.c_str() + at + label.size());
}

} // namespace

Result<> measureRequests()
{
    testing::TemporaryHome const home;
    auto const daemon = TRY(LocalServer::start(bridge(home.path(), { "--mode", "daemon" })));
    auto const peer = TRY(LocalServer::start(node("http_server.js")));
    for (int const connections : { 1, 64 }) {
        std::vector<double> ours, theirs;
        for (int round = 0; round < 5; ++round) {
            ours.push_back(TRY(requestsPerSecond(daemon->url("/health"), connections)));
            theirs.push_back(TRY(requestsPerSecond(peer->url("/health"), connections)));
        }
        auto const ratio = median(ours) / median(theirs);
        print({ fmt::format("GET /health, {} at once", connections), fmt::format("{:.0f} /s", median(ours)),
            fmt::format("{:.0f} /s", median(theirs)), "http server of Node.js", fmt::format("2 x, is {:.1f} x", ratio),
            ratio >= 2 });
    }
    return {};
}

} // namespace zelvik::bench
