// Measures Zelvik beside what its users could compare it with, and prints one table. Fails when a limit isn't held.
//
//     zelvik-bench [name …]

#include "benchmarks.h"
#include "figures.h"
#include "platform/program.h"

#include <algorithm>
#include <cstdlib>
#include <thread>

using namespace zelvik;
using namespace zelvik::bench;

namespace {

constexpr struct {
    std::string_view name;
    Result<> (*measure)();
} benchmarks[] = {
    { "start", measureStart },
    { "requests", measureRequests },
    { "memory", measureMemory },
    { "writing", measureWriting },
    { "tools", measureTools },
    { "search", measureSearch },
    { "sync", measureSync },
    { "conversion", measureConversion },
};

constexpr struct {
    std::string_view name;
    Result<> (*run)(Arguments const&);
} parts[] = {
    { "serve-streams", serveStreams },
    { "write-notes", writeNotes },
    { "convert-file", convertFile },
};

int complain(std::string_view name, Error const& error)
{
    fmt::print(stderr, "{}: {}\n", name, error.text());
    return 1;
}

// Others' work takes time from all that is measured.
double load()
{
    double average = 0;
    getloadavg(&average, 1);
    return average;
}

int measure(Arguments const& wanted)
{
    auto const before = load();
    printHeading();
    int status = 0;
    for (auto const& [name, run] : benchmarks) {
        if (!wanted.empty() && std::ranges::find(wanted, name) == wanted.end())
            continue;
        if (auto const done = run(); !done)
            status = complain(name, done.error());
    }
    auto const processors = std::thread::hardware_concurrency();
    if (before > processors / 2.0)
        fmt::print("\nThe computer was busy with other things (load {:.1f} on {} processors): measure again when it is "
                   "quiet.\n",
            before, processors);
    return allHeld() ? status : 1;
}

} // namespace

int main(int count, char** arguments)
{
    ignoreBrokenPipes();
    releaseLargeAllocations(); // as the bridge does
    Arguments given(arguments + 1, arguments + count);
    for (auto const& [name, run] : parts) {
        if (!given.empty() && given.front() == name) {
            given.erase(given.begin());
            auto const done = run(given);
            return done ? 0 : complain(name, done.error());
        }
    }
    return measure(given);
}
