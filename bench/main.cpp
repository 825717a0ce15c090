// Measures Zelvik against baselines and prints one table. Fails if a figure misses its limit.
//
//     zelvik-bench [name …]

#include "benchmarks.h"
#include "figures.h"
#include "platform/program.h"

#include <cstdlib>
#include <fmt/ranges.h>
#include <ranges>
#include <thread>

using namespace zelvik;
using namespace zelvik::bench;

namespace {

// Returns the exit status, so that a caller can report and fail in one expression.
int reportError(std::string_view name, Error const& error)
{
    fmt::print(stderr, "{}: {}\n", name, error.text());
    return 1;
}

// Stays 0 if the system can't tell the load, which means no warning later.
double loadAverage()
{
    double average = 0;
    getloadavg(&average, 1);
    return average;
}

int runBenchmarks(Arguments names)
{
    auto const& benchmarks = Benchmark::all();
    auto const known = std::views::keys(benchmarks);
    if (names.empty())
        names.assign(known.begin(), known.end());
    // All names are checked before anything runs, so a typing error is reported at once and not
    // after minutes of measuring.
    for (auto const& name : names) {
        if (!benchmarks.contains(name))
            return reportError(name, Error(fmt::format("no such benchmark; choose from {}", fmt::join(known, ", "))));
    }

    // Read first, because the benchmarks themselves raise the load.
    auto const load = loadAverage();
    printHeading();
    int status = 0;
    for (auto const& name : names) {
        // An error doesn't stop the benchmarks that follow, but it is kept for the exit status.
        if (auto const done = benchmarks.at(name)(); !done)
            status = reportError(name, done.error());
    }
    auto const processors = std::thread::hardware_concurrency();
    // With 8 processors, the warning appears above a load of 4.
    if (load > processors / 2.0)
        fmt::print("\nThe computer was busy (load {:.1f} on {} processors): measure again when it is idle.\n", load,
            processors);
    return allPassed() ? status : 1;
}

} // namespace

int main(int argc, char** argv)
{
    ignoreBrokenPipes();
    releaseLargeAllocations(); // as the bridge does
    // Benchmarks run parts of their work as subcommands of this program, so a subcommand's name
    // takes precedence over a benchmark's.
    if (argc > 1 && Subcommand::all().contains(argv[1])) {
        auto const done = Subcommand::all().at(argv[1])({ argv + 2, argv + argc });
        return done ? 0 : reportError(argv[1], done.error());
    }
    return runBenchmarks({ argv + 1, argv + argc });
}
