// The soak test: zelvik-bench soak [seconds [seed]]. See bench/soak/run.

#include "base/text.h"
#include "benchmarks.h"
#include "figures.h"
#include "programs.h"
#include "soak/soak_checks.h"
#include "soak/soak_clients.h"
#include "testing/private_network.h"

#include <charconv>
#include <sched.h>

namespace zelvik::bench {

using namespace std::chrono_literals;

namespace {

constexpr int leastKills = 100;
constexpr Duration longestStart = 5s, longestStop = 15s; // on a busy computer

// A row for a check of so many things.
void printCheck(std::string name, std::size_t count, Result<> const& checked)
{
    print({ std::move(name), std::to_string(count), "", "", "", checked && count > 0 });
    if (!checked)
        fmt::print(stderr, "    {}\n", checked.error().text());
}

void printCheck(std::string name, Result<int> const& checked)
{
    printCheck(std::move(name), std::size_t(checked.value_or(0)), checked ? Result<>() : fail(checked.error()));
}

void printTime(std::string name, Result<Duration> const& time, Duration limit)
{
    auto const show
        = [](Duration duration) { return formatTime(std::chrono::duration<double, std::milli>(duration).count()); };
    print({ std::move(name), time ? show(*time) : "failed", "", "", show(limit), time && *time <= limit });
    if (!time)
        fmt::print(stderr, "    {}\n", time.error().text());
}

void printProblems(SoakRecord const& record)
{
    constexpr std::size_t shown = 20;
    auto const problems = record.problems();
    print({ "Requests that failed without a kill", std::to_string(problems.size()), "", "", "0", problems.empty() });
    for (std::size_t i = 0; i < std::min(problems.size(), shown); ++i)
        fmt::print(stderr, "    {}\n", problems[i]);
}

void printLeftProcesses()
{
    // An exited daemon's children need a moment to be gone.
    auto const context = Context::background().withTimeout(5s);
    while (!descendants().empty() && context.sleep(20ms)) { }
    auto const left = descendants();
    print({ "Processes left", std::to_string(left.size()), "", "", "0", left.empty() });
    for (auto const& process : left) {
        fmt::print(stderr, "    {} {}\n", process.id, text::join(argumentsOf(process.id), " "));
        killProcessTree(process.id);
    }
}

// Waits for the daemon's first request of each kind, such as the start of a model server, and fills the cache.
Result<> prepare(SoakDaemon const& daemon)
{
    auto const life = TRY(daemon.current(Context::background()));
    TRY(send(life, "POST", "/sync"));
    return {};
}

class KilledDaemon {
public:
    explicit KilledDaemon(std::uint64_t seed)
        : random_(seed)
    {
    }

    Result<> run(Duration duration)
    {
        slowestStart_ = TRY(daemon_.start());
        TRY(prepare(daemon_));
        {
            SoakClients const clients(home_, daemon_, record_, random_());
            TRY(killRepeatedly(duration));
            // On a busy computer the longest work may never have come to its end between two kills.
            auto const context = Context::background().withTimeout(60s);
            while (!record_.activities.eachHasFinished() && context.sleep(50ms)) { }
        }
        printTable();
        return {};
    }

private:
    Result<> killRepeatedly(Duration duration)
    {
        // At random moments, which leaves the long work enough time now and then. Starts and checks take time too.
        std::exponential_distribution pause(1.3 * leastKills / std::chrono::duration<double>(duration).count());
        auto const end = SteadyClock::now() + duration;
        for (; kills_ < leastKills || SteadyClock::now() < end; ++kills_) {
            std::this_thread::sleep_for(std::chrono::duration<double>(pause(random_)));
            for (auto* const activity : record_.activities.all())
                activity->cutOff += activity->running > 0;
            daemon_.kill();
            if (kills_ % 10 == 0)
                TRY(within("after a kill", checkDatabases(home_)));
            slowestStart_ = std::max(slowestStart_, TRY(within("start after a kill", daemon_.start())));
            auto const restarted = TRY(daemon_.current(Context::background()));
            TRY(within("after a kill", checkEvents(restarted, record_.takeRecentEvents())));
        }
        return {};
    }

    void printTable()
    {
        auto const atLeast = [](int limit) { return fmt::format("at least {}", limit); };
        print({ "Kills of the daemon", std::to_string(kills_), "", "", atLeast(leastKills), kills_ >= leastKills });
        for (auto const* const activity : record_.activities.all()) {
            print({ activity->name, std::to_string(activity->finished), std::to_string(activity->cutOff),
                "kills in the middle", atLeast(1), activity->finished > 0 && activity->cutOff > 0 });
        }
        printProblems(record_);
        printTime("Slowest start after a kill", slowestStart_, longestStart);

        printCheck("Turns have come to an end", checkTurnsEnd(home_, daemon_));
        auto const daemon = daemon_.current(Context::background()).value();
        auto const events = record_.events();
        std::size_t count = 0;
        for (auto const& [session, ofSession] : events)
            count += ofSession.size();
        printCheck("Events that clients have seen are stored", count, checkEvents(daemon, events));
        auto const commits = record_.commits();
        printCheck("Commits that clients know of exist", commits.size(), checkCommits(daemon, home_, commits));

        printTime("Stop", daemon_.stop(), longestStop);
        printCheck("Databases pass the integrity check", checkDatabases(home_));
        printCheck("Settings and other JSON files are valid", checkJsonFiles(home_));
        printLeftProcesses();
    }

    std::mt19937_64 random_;
    SoakHome home_;
    SoakRecord record_;
    SoakDaemon daemon_ { home_.daemon() };
    int kills_ = 0;
    Duration slowestStart_ {};
};

// What a process uses.
struct Usage {
    int threads = 0;
    int descriptors = 0;
    double megabytes = 0; // of its own; without files and libraries

    static Usage of(int process)
    {
        auto const id = std::to_string(process);
        auto const count = [&](char const* folder) {
            std::error_code gone;
            std::filesystem::directory_iterator const entries(fmt::format("/proc/{}/{}", id, folder), gone);
            return static_cast<int>(std::distance(begin(entries), end(entries)));
        };
        return { count("task"), count("fd"), memoryOf(id, "RssAnon") / 1024 };
    }
    bool isWithin(Usage const& limit) const
    {
        return threads <= limit.threads && descriptors <= limit.descriptors && megabytes <= limit.megabytes;
    }
};

// Runs the same load twice without a kill and compares what the idle daemon uses after each.
class SteadyDaemon {
public:
    explicit SteadyDaemon(std::uint64_t seed)
        : seed_(seed)
    {
    }

    Result<> run(Duration duration)
    {
        TRY(daemon_.start());
        TRY(prepare(daemon_));
        work(duration);
        std::this_thread::sleep_for(settlingTime);
        auto const before = Usage::of(daemon_.processId());

        work(duration);
        // Our client keeps some connections open, each with a thread. The list of builds stays in memory, and SQLite's
        // page cache grows with the database. A leak in frequent work, such as the searches, would take much more.
        Usage const limit { before.threads + 4, before.descriptors + 4, before.megabytes + 4 };
        auto const context = Context::background().withTimeout(retentionTime);
        auto after = Usage::of(daemon_.processId());
        for (; !after.isWithin(limit) && context.sleep(500ms); after = Usage::of(daemon_.processId())) { }

        auto const show = [](char const* what, auto is, auto was, auto mostNow, std::string_view unit) {
            print({ fmt::format("{} of the idle daemon", what), fmt::format("{:.4g}{}", double(is), unit),
                fmt::format("{:.4g}{}", double(was), unit), "before the load",
                fmt::format("{:.4g}{}", double(mostNow), unit), is <= mostNow });
        };
        show("Threads", after.threads, before.threads, limit.threads, "");
        show("Descriptors", after.descriptors, before.descriptors, limit.descriptors, "");
        show("Memory", after.megabytes, before.megabytes, limit.megabytes, " MB");
        printProblems(record_);
        printTime("Stop", daemon_.stop(), longestStop);
        printLeftProcesses();
        return {};
    }

private:
    static constexpr Duration settlingTime = 5s;
    static constexpr Duration retentionTime = 75s; // the output of an ended run is kept for a minute

    void work(Duration duration)
    {
        SoakClients const clients(home_, daemon_, record_, seed_);
        std::this_thread::sleep_for(duration);
    }

    std::uint64_t const seed_;
    SoakHome home_;
    SoakRecord record_;
    SoakDaemon daemon_ { home_.daemon() };
};

template <class Number>
Result<Number> parseNumber(std::string const& text)
{
    Number number {};
    auto const parsed = std::from_chars(text.data(), text.data() + text.size(), number);
    if (parsed.ec != std::errc() || parsed.ptr != text.data() + text.size())
        return fail("not a number: {}", text);
    return number;
}

Result<> soak(Arguments const& arguments)
{
    auto const seconds = arguments.empty() ? 300 : TRY(parseNumber<int>(arguments[0]));
    auto const seed = arguments.size() < 2 ? std::random_device()() : TRY(parseNumber<std::uint64_t>(arguments[1]));
    // As root, in a network of its own: a port of a killed daemon may otherwise belong to another program soon.
    if (unshare(CLONE_NEWNET) == 0 && !testing::bringUpLoopback())
        return fail("the loopback interface can't be used");
    adoptOrphans();

    fmt::print("Seed {}\n", seed);
    printHeading();
    Duration const duration = std::chrono::seconds(seconds);
    TRY(KilledDaemon(seed).run(duration * 3 / 5));
    TRY(SteadyDaemon(seed).run(duration / 10));
    return allPassed() ? Result<>() : fail("a check has failed");
}

Subcommand const command("soak", soak);

} // namespace

} // namespace zelvik::bench
