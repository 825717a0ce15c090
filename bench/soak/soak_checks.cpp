/*
 * Compares what clients were told with what the daemon and the disk still hold, and finds
 * processes that were left behind. The checks for events, commits and turns talk to a daemon that
 * is up, while those for files read the home folder directly. Each check stops at its first
 * violation and returns it as the error, so a success speaks for all that was looked at.
 * checkTurnsEnd() also restarts the daemon, so a Life that was taken before it may be out of date
 * afterwards.
 */
#include "soak/soak_checks.h"

#include "base/sqlite.h"
#include "runtime/ledger_records.h"

#include <climits>
#include <set>
#include <sys/prctl.h>
#include <unistd.h>

namespace zelvik::bench {

using namespace std::chrono_literals;
namespace TurnStatus = runtime::TurnStatus;

Result<> checkEvents(SoakDaemon::Life const& daemon, std::map<std::string, ToldEvents> const& told)
{
    for (auto const& [session, events] : told) {
        std::vector<airuntimeprotocol::EventEnvelope> stored;
        // The number of events read so far is the cursor, which works because sequence numbers
        // start at 1 and have no gaps. With 700 events and full pages of 500, the requests ask for
        // those after 0, 500 and 700, and the last, empty page ends the loop.
        while (true) {
            auto const reply = TRY(send(
                daemon, "GET", fmt::format("/ai-runtime/session/{}/event?limit=500&after={}", session, stored.size())));
            auto const page = TRY(json::decode<std::vector<airuntimeprotocol::EventEnvelope>>(reply));
            if (page.empty())
                break;
            stored.insert(stored.end(), page.begin(), page.end());
        }
        for (auto const& [sequence, event] : events) {
            // Sequence 0 has to be refused here, as sequence - 1 would wrap around below.
            if (sequence == 0 || sequence > stored.size())
                return fail("{} has lost event {} of {}: {}", session, sequence, stored.size(), event);
            if (auto const kept = json::encode(stored[sequence - 1]); kept != event)
                return fail("{} has changed an event: {} became {}", session, event, kept);
        }
    }
    return {};
}

Result<> checkCommits(SoakDaemon::Life const& daemon, SoakHome const& home, std::vector<ToldCommit> const& told)
{
    // The last ones may still be at work, or be saved after the last kill.
    auto const patience = Context::background().withTimeout(60s);
    auto list = TRY(send(daemon, "GET", "/code-agent/runs"));
    // This search in the raw text only decides how long to wait. When the 60 seconds are over, the
    // decoded states below tell whether a run is still at work.
    while (list.contains(R"("state":"running")") && patience.sleep(50ms))
        list = TRY(send(daemon, "GET", "/code-agent/runs"));
    auto const listed = TRY(json::decode(list));
    // The keys and pointers refer into listed, which must therefore outlive this map. Without a
    // "runs" array the map stays empty, and each kept run then counts as lost.
    std::map<std::string_view, json::Value const*> runs;
    if (auto const* const all = listed.find("runs"); all && all->array()) {
        for (auto const& run : *all->array())
            runs.emplace(run.textAt("id"), &run);
    }
    for (auto const& [id, run] : runs) {
        if (run->textAt("state") == "running")
            return fail("{} still counts as running", id);
    }
    for (auto const& [run, branch, commit, isRunKept] : told) {
        auto const listedRun = runs.find(run);
        // A discarded run may be missing from the list, so only its branch is checked.
        if (isRunKept && (listedRun == runs.end() || listedRun->second->textAt("state") != "done"))
            return fail("{} is no longer listed as done", run);
        if (auto const kept = TRY(home.git({ "rev-parse", "--verify", branch + "^{commit}" })); kept != commit)
            return fail("the branch {} of {} was at {} and is at {}", branch, run, commit, kept);
    }
    TRY(home.git({ "fsck", "--no-dangling", "--no-progress" }));
    return {};
}

namespace {

// A turn that is continued after a kill may ask the user again.
Result<> allowWhatIsAsked(sqlite::Pool& database, SoakDaemon const& daemon)
{
    auto const life = TRY(daemon.current(Context::background()));
    // The questions come straight from the database, but the answers go through the daemon.
    // checkTurnsEnd() calls this again every 50 ms, so an answer that came too early is repeated
    // as long as its request is pending.
    auto rows = TRY(database.read(
        Context::background(), "SELECT session_id, request_key FROM ai_runtime_requests WHERE status = 'pending'"));
    while (TRY(rows.next())) {
        auto const path = fmt::format("/ai-runtime/session/{}/approval/{}", rows.text(0), rows.text(1));
        (void)post(life, path, { { "Decision", "allow" } }); // fails until the turn has come to its question
    }
    return {};
}

} // namespace

Result<int> checkTurnsEnd(SoakHome const& home, SoakDaemon& daemon)
{
    auto const database = TRY(sqlite::Pool::open((home.data() / "cache.db").native()));
    // LIKE lets the same query count the turns of one status or, with "%", all of them.
    auto const count = [&](std::string_view status) -> Result<int> {
        auto rows = TRY(
            database->read(Context::background(), "SELECT count(*) FROM ai_runtime_turns WHERE status LIKE ?", status));
        TRY(rows.next());
        return static_cast<int>(rows.integer(0));
    };
    // Each round waits until no turn is running, then restarts the daemon if some are still to be
    // recovered. With 60 of those and 25 continued by each start, the rounds find 60, 35, 10 and
    // 0, which takes three restarts.
    for (int previous = INT_MAX;;) {
        auto const context = Context::background().withTimeout(60s);
        while (TRY(count(TurnStatus::running)) > 0) {
            TRY(allowWhatIsAsked(*database, daemon));
            if (!context.sleep(50ms))
                return fail("{} turns never end", *count(TurnStatus::running));
        }
        auto const left = TRY(count(TurnStatus::recovering));
        if (left == 0)
            return count("%");
        // Each restart must lower the number, or this would go on forever. INT_MAX lets the first
        // round pass.
        if (left >= previous)
            return fail("{} turns are never continued", left);
        previous = left;
        TRY(daemon.stop());
        TRY(daemon.start());
    }
}

namespace {

Result<> checkDatabase(Path const& file)
{
    auto const database = TRY(sqlite::Pool::open(file.native()));
    // SQLite answers with the single row "ok", or with rows that describe the damage, of which the
    // first becomes the error.
    auto rows = TRY(database->read(Context::background(), "PRAGMA integrity_check"));
    TRY(rows.next());
    return rows.text(0) == "ok" ? Result<>() : fail("{}", rows.text(0));
}

// Every file of the bridge with the extension; not those of the project and its worktrees.
Result<int> checkFiles(SoakHome const& home, std::string_view extension, Result<> (*check)(Path const&))
{
    int count = 0;
    std::filesystem::recursive_directory_iterator entry(home.path() / "AppData"), end;
    for (; entry != end; ++entry) {
        // This only keeps the walk from descending into the folder. It must come before the
        // continue below, which a folder always takes.
        if (entry->path() == home.data() / "worktrees")
            entry.disable_recursion_pending();
        if (entry->path().extension() != extension || !entry->is_regular_file())
            continue;
        TRY(within(entry->path().native(), check(entry->path())));
        ++count;
    }
    // Finding no file is no error here, but printCheck() shows a count of 0 as failed.
    return count;
}

} // namespace

Result<int> checkDatabases(SoakHome const& home)
{
    return checkFiles(home, ".db", checkDatabase);
}

Result<int> checkJsonFiles(SoakHome const& home)
{
    return checkFiles(home, ".json", [](Path const& file) -> Result<> {
        auto const content = TRY(readFile(file));
        TRY(json::decode(content));
        return {};
    });
}

void adoptOrphans()
{
    // From now on, orphans among the descendants get this process as their parent instead of init,
    // so descendants() can still reach them by their parent's id.
    prctl(PR_SET_CHILD_SUBREAPER, 1);
}

std::vector<ProcessInfo> descendants()
{
    auto processes = ownProcesses();
    std::set<int> ids { getpid() };
    // The list may name a child before its parent, so passes are repeated until one adds nothing.
    // If C, a child of B, comes before B, a child of this process, the first pass adds B, the
    // second C, and the third ends the loop.
    for (std::size_t before = 0; before != ids.size();) {
        before = ids.size();
        for (auto const& process : processes) {
            if (ids.contains(process.parent))
                ids.insert(process.id);
        }
    }
    std::erase_if(
        processes, [&](ProcessInfo const& process) { return process.id == getpid() || !ids.contains(process.id); });
    return processes;
}

} // namespace zelvik::bench
