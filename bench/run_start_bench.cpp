#include "benchmarks.h"
#include "code_agent_daemon.h"
#include "figures.h"

namespace zelvik::bench {

namespace {

// From the request until a client sees the first output of the coding tool.
Result<double> timeToolStart(CodeAgentDaemon const& daemon)
{
    auto const start = SteadyClock::now();
    auto const run = TRY(daemon.startRun());
    std::optional<double> time;
    std::string output;
    TRY(daemon.attach(run, [&](std::string_view piece) -> Result<> {
        output += piece;
        if (!time && output.find("tool started") != output.npos)
            time = std::chrono::duration<double, std::milli>(SteadyClock::now() - start).count();
        return {};
    }));
    if (!time)
        return fail("the coding tool did not start: {}", output);
    TRY(daemon.discard(run));
    return *time;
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
        ours.push_back(TRY(timeToolStart(*daemon)));
    }
    auto const limit = 1.3 * median(git) + 20;
    print({ "Code agent's tool starts, 20,000 files", formatTime(median(ours)), formatTime(median(git)),
        "git worktree add", "1.3 x + 20 ms = " + formatTime(limit), median(ours) <= limit });
    return {};
}

Benchmark const benchmark("run-start", measureRunStart);

} // namespace

} // namespace zelvik::bench
