/*
 * Measures the time from requesting a code agent's run until its tool's first output reaches a
 * client, and compares it with preparing a worktree by hand. One benchmark has 20,000 files in the
 * repository; the other has few, but 50,000 ignored ones in node_modules, and also times
 * discarding the run. Each round does the manual work and the run one after the other and removes
 * what both have made, so that the next round starts alike.
 */
#include "benchmarks.h"
#include "code_agent_daemon.h"
#include "figures.h"

#include <fstream>

namespace zelvik::bench {

namespace {

// Both times are in milliseconds.
struct RunTimes {
    double toolStart = 0; // from the request until a client sees the first output of the coding tool
    double discard = 0;
};

Result<RunTimes> timeRun(CodeAgentDaemon const& daemon)
{
    auto const start = SteadyClock::now();
    auto const run = TRY(daemon.startRun());
    std::optional<double> time;
    std::string output;
    TRY(daemon.attach(run, [&](std::string_view piece) -> Result<> {
        // Pieces are collected, as the text may be split between two of them. Only the first match
        // sets the time.
        output += piece;
        if (!time && output.find("tool started") != output.npos)
            time = std::chrono::duration<double, std::milli>(SteadyClock::now() - start).count();
        // Unlike a callback that fails to leave early, this follows the stream to its end before
        // the run is discarded.
        return {};
    }));
    if (!time)
        return fail("the coding tool did not start: {}", output);
    Result<> discarded;
    auto const discard = timed([&] { discarded = daemon.discard(run); });
    TRY(discarded);
    return RunTimes { *time, discard };
}

// What the run needs git for: a worktree on a new branch.
Result<double> timeGit(CodeAgentDaemon const& daemon)
{
    auto const folder = (daemon.home() / "worktree").native();
    Result<> added;
    auto const time = timed([&] {
        added = daemon.git({ "worktree", "add", "--quiet", folder, "-b", "by-hand", "main" });
    });
    TRY(added);
    // The cleanup isn't timed, but the next round needs it, since git refuses to create a branch
    // that exists. The worktree goes first, as git doesn't delete a branch that is checked out in
    // one.
    TRY(daemon.git({ "worktree", "remove", "--force", folder }));
    TRY(daemon.git({ "branch", "--quiet", "-D", "by-hand" }));
    return time;
}

Result<> measureRunStart()
{
    auto const daemon = TRY(CodeAgentDaemon::start(20'000, "echo tool started"));
    std::vector<double> ours, git;
    for (int round = 0; round < 9; ++round) {
        git.push_back(TRY(timeGit(*daemon)));
        ours.push_back(TRY(timeRun(*daemon)).toolStart);
    }
    // The fixed 20 ms matter most when git is fast: a median of 100 ms allows 150 ms.
    auto const limit = 1.3 * median(git) + 20;
    print({ "Code agent's tool starts, 20,000 files", formatTime(median(ours)), formatTime(median(git)),
        "git worktree add", "1.3 x + 20 ms = " + formatTime(limit), median(ours) <= limit });
    return {};
}

// 1,000 packages of 50 files.
Result<> installPackages(Path const& folder)
{
    // 1,000 packages x 5 folders x 10 files of 2,000 bytes make 100 MB.
    std::string const content(2'000, 'x');
    for (int package = 0; package < 1'000; ++package) {
        for (int part = 0; part < 5; ++part) {
            auto const lib = folder / fmt::format("package{}/lib{}", package, part);
            TRY(makeFolder(lib, Access::Ordinary));
            for (int file = 0; file < 10; ++file)
                std::ofstream(lib / fmt::format("file{}.js", file)) << content;
        }
    }
    return {};
}

Result<> measureInstalledPackages()
{
    auto const daemon = TRY(CodeAgentDaemon::start(100, "echo tool started"));
    auto const project = daemon->home() / "repository";
    TRY(installPackages(project / "node_modules"));
    // Git leaves ignored files out of a new worktree, which is why the baseline adds the time of
    // copying them.
    TRY(createFile(project / ".gitignore", "node_modules/\n", Access::Ordinary));
    std::vector<double> starts, discards, baseline;
    for (int round = 0; round < 5; ++round) {
        Path const copy = daemon->home() / "copy";
        Result<std::string> copied;
        auto const copying = timed([&] {
            // With -l, cp makes hard links instead of copying the contents, so this is mostly the
            // cost of creating 50,000 names.
            copied = outputOf({ .program = "cp", .arguments = { "-al", project / "node_modules", copy } });
        });
        TRY(copied);
        // If the folder remained, cp would put the next copy inside it instead of creating it.
        TRY(removeAll(copy));
        baseline.push_back(TRY(timeGit(*daemon)) + copying);
        auto const run = TRY(timeRun(*daemon));
        starts.push_back(run.toolStart);
        discards.push_back(run.discard);
    }
    auto const limit = 1.3 * median(baseline) + 20;
    print(
        { "Code agent's tool starts, 50,000 installed files", formatTime(median(starts)), formatTime(median(baseline)),
            "git worktree add, cp -al", "1.3 x + 20 ms = " + formatTime(limit), median(starts) <= limit });
    // There is no baseline for this row, only a fixed limit.
    print({ "Discarding that run", formatTime(median(discards)), "", "", "100 ms", median(discards) <= 100 });
    return {};
}

Benchmark const benchmark("run-start", measureRunStart);
Benchmark const packagesBenchmark("run-packages", measureInstalledPackages);

} // namespace

} // namespace zelvik::bench
