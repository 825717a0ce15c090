#include "benchmarks.h"
#include "figures.h"
#include "programs.h"
#include "testing/temporary_home.h"

#include <algorithm>

namespace zelvik::bench {

namespace {

// Measured with wrk. With many connections, one wrk thread can't send requests as fast as the daemon serves them.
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

// The median rate of GET /health for each server. The servers take turns.
Result<std::vector<double>> healthRates(std::vector<LocalServer const*> const& servers, int connections)
{
    std::vector<std::vector<double>> rates(servers.size());
    for (int round = 0; round < 5; ++round) {
        for (std::size_t i = 0; i < servers.size(); ++i)
            rates[i].push_back(TRY(requestsPerSecond(servers[i]->url("/health"), connections)));
    }
    std::vector<double> medians;
    std::ranges::transform(rates, std::back_inserter(medians), median);
    return medians;
}

// Without a minimum ratio the row is for information only.
void printRates(std::string name, double ours, double theirs, std::string baseline, std::optional<double> minimumRatio)
{
    auto const ratio = ours / theirs;
    Row row { std::move(name), fmt::format("{:.0f} /s", ours), fmt::format("{:.0f} /s", theirs), std::move(baseline),
        fmt::format("{}, is {:.2f} x", minimumRatio ? fmt::format("{} x", *minimumRatio) : "none", ratio) };
    if (minimumRatio)
        row.passed = ratio >= *minimumRatio;
    print(row);
}

Result<> measureRequests()
{
    testing::TemporaryHome const home;
    auto const daemon = TRY(LocalServer::start(bridge(home.path(), { "--mode", "daemon" })));
    auto const nodeServer = TRY(LocalServer::start(node("http_server.js")));
    auto const bareServer = TRY(LocalServer::start({ .program = ZELVIK_BARE_SERVER }));

    // On one connection the kernel takes most of the time, so a multiple of Node's rate may be out of any server's
    // reach.
    auto const one = TRY(healthRates({ daemon.get(), bareServer.get(), nodeServer.get() }, 1));
    printRates("GET /health, 1 connection", one[0], one[1], "bare C loop", 0.8);
    printRates("GET /health, 1 connection", one[0], one[2], "Node.js HTTP server", std::nullopt);

    auto const many = TRY(healthRates({ daemon.get(), nodeServer.get() }, 64));
    printRates("GET /health, 64 connections", many[0], many[1], "Node.js HTTP server", 2);
    return {};
}

Benchmark const benchmark("requests", measureRequests);

} // namespace

} // namespace zelvik::bench
