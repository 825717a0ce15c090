/*
 * Puts the daemon under mixed load, with one thread for each of eight kinds of work. A thread
 * takes the current life of the daemon, does its work once against it, counts the outcome, pauses
 * briefly and begins again until the destructor cancels stopping_. The work only returns a Result,
 * and repeat() decides whether a failure is a problem or the effect of a kill. Events and commits
 * go into the shared SoakRecord as soon as a client knows of them, and checkEvents() and
 * checkCommits() later hold the daemon to them.
 */
#include "soak/soak_clients.h"

#include "programs.h"

namespace zelvik::bench {

using namespace std::chrono_literals;
namespace EventKind = airuntimeprotocol::EventKind;

namespace {

// Both ends are included, so 1 and 20 are possible for a pick from 1 to 20. from must not be
// greater than to.
int pick(std::mt19937_64& random, int from, int to)
{
    return std::uniform_int_distribution(from, to)(random);
}

} // namespace

SoakClients::SoakClients(SoakHome& home, SoakDaemon const& daemon, SoakRecord& record, std::uint64_t seed)
    : home_(home)
    , daemon_(daemon)
    , record_(record)
    , random_(seed)
{
    // The order of these calls matters for repeating a run: each draws the seed of its thread from
    // random_, so another order would give the threads other choices for the same seed.
    auto& activities = record.activities;
    start(activities.modelTurns, &SoakClients::useModel);
    start(activities.toolTurns, &SoakClients::useTool);
    start(activities.runs, &SoakClients::run);
    start(activities.builds, &SoakClients::build);
    start(activities.httpSearches, &SoakClients::searchOverHttp);
    start(activities.stdioSearches, &SoakClients::searchOverStdio);
    start(activities.syncs, &SoakClients::sync);
    start(activities.settings, &SoakClients::changeSetting);
}

SoakClients::~SoakClients()
{
    // This ends the loops and pauses in repeat() and the wait in decide(), which all use this
    // context. The requests of work that has begun aren't handed it.
    stopping_.cancel();
}

void SoakClients::start(Activity& activity, Work work)
{
    // The thread keeps a reference to the activity, so the record must outlive it. Its generator
    // is its own, as sharing random_ between threads would be a data race.
    threads_.emplace_back([this, &activity, work, random = Random(random_())] { repeat(activity, work, random); });
}

void SoakClients::repeat(Activity& activity, Work work, Random random)
{
    while (auto const daemon = daemon_.current(stopping_.context())) {
        Result<> done;
        {
            // The inner scope ends this part before the outcome is counted and before the pause,
            // so neither belongs to the time it covers.
            Activity::Part const part(activity);
            done = (this->*work)(*daemon, random);
        }
        // Only a success counts as finished. A failure is a problem only if the daemon that was
        // asked is still the current one, and otherwise it is dropped without a trace in the
        // counts.
        if (done)
            ++activity.finished;
        else if (daemon_.isCurrent(*daemon)) // otherwise the kill is the reason
            record_.addProblem(fmt::format("{}: {}", activity.name, done.error().text()));
        (void)stopping_.context().sleep(std::chrono::milliseconds(pick(random, 1, 20)));
    }
}

// Keeps a permission request open for a while, in which a kill can come. Both callers send their
// answer afterwards, even if a stop has cut the wait short.
void SoakClients::decide()
{
    (void)stopping_.context().sleep(200ms);
}

// ---- Turns

Result<> SoakClients::useModel(SoakDaemon::Life const& daemon, Random&)
{
    return runTurns(daemon, "local-desktop");
}

Result<> SoakClients::useTool(SoakDaemon::Life const& daemon, Random&)
{
    return runTurns(daemon, "codex-desktop");
}

// Opens a new session for each call and runs two turns in it, so the second one starts in a
// session that already has a history. If the first fails, the second isn't tried.
Result<> SoakClients::runTurns(SoakDaemon::Life const& daemon, std::string_view provider)
{
    auto const session = TRY(post(daemon, "/ai-runtime/session/",
        { { "ClientRequestID", record_.newId() }, { "Feature", "chat" }, { "Surface", "soak" },
            { "ProviderInstanceID", provider }, { "PermissionPosture", "auto" } }));
    for (int turn = 0; turn < 2; ++turn)
        TRY(runTurn(daemon, std::string(session.textAt("ID")), std::string(session.textAt("SegmentID"))));
    return {};
}

Result<> SoakClients::runTurn(SoakDaemon::Life const& daemon, std::string const& session, std::string const& segment)
{
    json::Object const request { { "SegmentID", segment }, { "RequestID", record_.newId() }, { "Profile", "chat" },
        { "Operation", "respond" }, { "Input", "Is my kettle descaled?" } };
    std::string status;
    bool isDone = false;
    auto const onEvent = [&](std::string_view name, std::string_view data) -> Result<> {
        // Every event sets this anew, so it is true at the end only if "done" was the last one.
        isDone = name == "done";
        if (name != "runtime")
            return {};
        auto const event = TRY(json::decode<airuntimeprotocol::EventEnvelope>(data));
        // Recorded before anything else can fail: even if a kill cuts the turn off right after
        // this, the ledger must have the event, since a client has seen it.
        record_.addEvent(session, event);
        // The latest of these events wins. Only a status of "completed" without a message passes
        // the check below, while an error with just the message "no model" leaves that text for
        // the report.
        if (event.Kind == EventKind::statusChanged || event.Kind == EventKind::error)
            status = event.Data.Status + event.Data.Message;
        if (!event.Data.Approval)
            return {};
        // This part lies within that of the turn, so both are under way while the answer is
        // pending. Turns and runs count into the same permissions activity from several threads.
        Activity::Part const part(record_.activities.permissions);
        decide();
        TRY(post(daemon, fmt::format("/ai-runtime/session/{}/approval/{}", session, event.Data.Approval->RequestID),
            { { "Decision", "allow" } }));
        ++record_.activities.permissions.finished;
        return {};
    };
    TRY(stream(daemon, "POST", fmt::format("/ai-runtime/session/{}/turn", session), json::encode(json::Value(request)),
        onEvent));
    // Both are needed, as a stream can end early after a good status, or end properly after a turn
    // that failed.
    if (!isDone || status != "completed")
        return fail("a turn of {} ended with the status \"{}\"{}", session, status, isDone ? "" : " and no end");
    return {};
}

// ---- Runs

Result<> SoakClients::run(SoakDaemon::Life const& daemon, Random&)
{
    auto const started = TRY(post(daemon, "/code-agent/run",
        { { "Workspace", home_.project().native() }, { "Task", "Descale the kettle" }, { "Cli", "codex" } }));
    auto const commit = TRY(followRun(daemon, started));
    // Recorded before the discard, so the commit is checked even if a kill interrupts that
    // request. Whether the run is still listed is then uncertain, which is why isRunKept isn't set
    // here.
    record_.addCommit(commit);
    TRY(post(daemon, "/code-agent/discard", { { "RunID", commit.run } })); // the branch stays
    return {};
}

Result<> SoakClients::build(SoakDaemon::Life const& daemon, Random&)
{
    json::Object const criterion { { "ID", "c1" }, { "Text", "The kettle is descaled" } };
    json::Object const caps { { "MaxIterations", 1 }, { "MaxWallClockSecs", 60 } };
    auto const started = TRY(post(daemon, "/code-agent/build",
        { { "Workspace", home_.project().native() }, { "Cli", "codex" }, { "Planner", "local" },
            { "Spec", "Descale the kettle" }, { "Criteria", json::Array { criterion } }, { "Caps", caps },
            { "BuildCmd", "/bin/sleep 0.1" }, { "TestCmd", "/bin/sleep 0.3; echo descaled" } }));
    auto commit = TRY(followRun(daemon, started));
    // Nothing discards this run, so checkCommits() may insist that it is still listed as done.
    commit.isRunKept = true;
    record_.addCommit(std::move(commit));
    return {};
}

// Answers the run's permission requests, and returns its commit.
Result<ToldCommit> SoakClients::followRun(SoakDaemon::Life const& daemon, json::Value const& started)
{
    std::string const id(started.textAt("id"));
    auto const onEvent = [&](std::string_view name, std::string_view data) -> Result<> {
        if (name != "permission_request")
            return {};
        Activity::Part const part(record_.activities.permissions);
        decide();
        auto const request = TRY(json::decode(data));
        TRY(post(daemon, "/code-agent/permission-decision",
            { { "ReqID", request.textAt("reqId") }, { "Verdict", "allow" } }));
        ++record_.activities.permissions.finished;
        return {};
    };
    // Returns when the stream has ended, with the permission requests answered by this same thread
    // on the way. The end alone doesn't tell how the run went, so its state is read from the list
    // next.
    TRY(stream(daemon, "GET", "/code-agent/attach?runId=" + id, {}, onEvent));

    auto const list = TRY(send(daemon, "GET", "/code-agent/runs?inspectRunId=" + id));
    auto const listed = TRY(json::decode(list));
    auto const* const runs = listed.find("runs");
    if (!runs || !runs->array() || runs->array()->size() != 1)
        return fail("{} isn't listed: {}", id, json::encode(listed));
    auto const& run = runs->array()->front();
    if (run.textAt("state") != "done")
        return fail("{} ended as {}: {}", id, run.textAt("state"), run.textAt("error"));
    std::string branch(run.textAt("branch"));
    // The commit is taken from the repository itself and not from the daemon's word. The suffix
    // makes git resolve the branch to a commit object or fail.
    auto commit = TRY(home_.git({ "rev-parse", "--verify", branch + "^{commit}" }));
    // The run must have committed a file that is named after its id. For a run "r7" this reads
    // r7.txt as of that commit, whatever the working tree holds.
    if (TRY(home_.git({ "show", fmt::format("{}:{}.txt", commit, id) })) != "descaled")
        return fail("the commit of {} lacks its change", id);
    return ToldCommit { id, std::move(branch), std::move(commit) };
}

// ---- The wiki

Result<> SoakClients::searchOverHttp(SoakDaemon::Life const& daemon, Random& random)
{
    auto const title = fmt::format("Kettle {}", pick(random, 1, 100));
    auto const found = TRY(callTool(daemon, "zelvik_search", { { "query", title } }));
    return found.find(title) != found.npos ? Result<>() : fail("{} isn't found: {}", title, found);
}

Result<> SoakClients::searchOverStdio(SoakDaemon::Life const&, Random& random)
{
    // Each call starts a bridge of its own and sends 1 to 20 searches through it, so both short
    // and longer sessions occur. The daemon's life isn't used here, but repeat() still judges a
    // failure by it.
    auto const bridge = TRY(McpClient::start(home_.stdioBridge()));
    TRY(bridge->initialize());
    for (int search = pick(random, 1, 20); search > 0; --search) {
        auto const title = fmt::format("Kettle {}", pick(random, 1, 100));
        // Doubled braces are fmt's escape for single ones, so "Kettle 7" gives
        // {"name":"zelvik_search","arguments":{"query":"Kettle 7"}}. The title consists of
        // letters, digits and a space, and needs no escaping in JSON.
        auto const found = TRY(bridge->request(
            "tools/call", fmt::format(R"({{"name":"zelvik_search","arguments":{{"query":"{}"}}}})", title)));
        if (found.find(title) == found.npos)
            return fail("{} isn't found: {}", title, found);
    }
    return {};
}

Result<> SoakClients::sync(SoakDaemon::Life const& daemon, Random& random)
{
    auto const word = record_.newId();
    auto const changed = static_cast<std::size_t>(pick(random, 100, 199));
    // The index goes up to 199, so the workspace needs at least 200 documents, or at() throws.
    // Only the body is replaced, which leaves the titles that the other searches look for as they
    // are.
    home_.cloud.service.change([&](testing::Workspace& workspace) { workspace.documents.at(changed).Body = word; });
    TRY(send(daemon, "POST", "/sync"));
    auto const found = TRY(callTool(daemon, "zelvik_search", { { "query", word } }));
    // Looks for the title of the document, as the word itself would prove nothing if a reply
    // repeats the query.
    return found.find("Kettle") != found.npos ? Result<>() : fail("{} isn't found after the sync: {}", word, found);
}

Result<> SoakClients::changeSetting(SoakDaemon::Life const& daemon, Random& random)
{
    bool const allow = pick(random, 0, 1) != 0;
    TRY(post(daemon, "/config/web-access", { { "allow", allow } }));
    // Reading the value back right away works because no other client thread changes this setting.
    auto const stored = TRY(send(daemon, "GET", "/config/web-access"));
    return stored.find(allow ? "true" : "false") != stored.npos ? Result<>() : fail("not saved: {}", stored);
}

} // namespace zelvik::bench
