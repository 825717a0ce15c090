/*
 * Measures the event ledger in three ways: the events per second of a whole turn against bare
 * SQLite, the cost of an append and a replay as the ledger grows, and the cost of starting with
 * many finished turns. Everything runs in this process, on ledgers in temporary folders that each
 * hold one session. Rows are inserted by plain SQL where going through the store would take too
 * long, then the store's own methods are timed on them. The helpers return errors, and the first
 * one ends the whole benchmark.
 */
#include "base/time_text.h"
#include "benchmarks.h"
#include "figures.h"
#include "net/http_client.h"
#include "net/http_server.h"
#include "runtime/append_statements.h"
#include "sessions/sessions.h"
#include "testing/fake_adapter.h"
#include "testing/temporary_home.h"

#include <random>
#include <sqlite3.h>
#include <thread>

namespace zelvik::bench {

namespace {

using namespace airuntimeprotocol;

// The session, the configuration and the rows inserted by hand all use this scope; the statements
// filter by it, so other ids would find nothing.
constexpr runtime::localAIRuntimeScope scope { 1, 1 };
constexpr int eventsPerTurn = 5'000;

EventData delta()
{
    return { .Text = " kettle", .Role = "assistant" };
}

// A ledger with one session.
struct Ledger {
    // The order of the members matters: the database is opened in the home, the store uses the
    // database, and the session is admitted by the store. They are destroyed in reverse, so the
    // home goes last.
    testing::TemporaryHome const home;
    std::unique_ptr<DB> const db = OpenDB(home / "cache.db").value();
    std::unique_ptr<runtime::localAIRuntimeStore> const store
        = runtime::newLocalAIRuntimeStore(*db, std::string(32, 'k')).value();
    runtime::localAIRuntimeAdmission const session
        = store
              ->Admit(scope, { .ClientRequestID = "bench", .Feature = "chat", .Surface = "bench" },
                  testing::sampleProviderInstance())
              .value();

    // Counts the events of the whole table, which is enough because a ledger has only one session.
    // It proves that a measured run really stored its events.
    Result<> expectEvents(std::uint64_t count) const
    {
        auto rows = TRY(db->read(Context::background(), "SELECT count(*) FROM ai_runtime_events"));
        if (!TRY(rows.next()) || std::cmp_not_equal(rows.integer(0), count))
            return fail("the ledger has {} events, not {}", rows.integer(0), count);
        return {};
    }
};

// ---- Events per second

// From an adapter through the turn route and a socket to an HTTP client.
Result<double> timeTurn()
{
    Ledger const ledger;
    auto const provider = std::make_shared<testing::FakeAdapter>();
    provider->setScript([](testing::FakeAdapter::Turn& turn) {
        // From 2 to 4,999 makes 4,998 deltas; with the input and the final status that is 5,000
        // events.
        for (int i = 2; i < eventsPerTurn; ++i) // the input and the final status are the other two
            turn.emit(EventKind::messageDelta, delta());
        turn.emit(EventKind::statusChanged, { .Status = "completed" });
    });
    runtime::Runtime runtime(*ledger.store, "bench", silentLog());
    TRY(runtime.registry.Register(Context::background(), provider));
    ConfigStore const config(ledger.home / "config.json", { .tenant_id = scope.TenantID, .user_id = scope.UserID });
    builder::ToolNonces const nonces;
    generation::genRegistry generations;
    builder::BuilderEvents builderEvents(nonces, generations, silentLog());
    sessions::Sessions sessions(config, runtime, builderEvents, Context::background(), silentLog(), silentLog());
    api::RouteTable routes;
    sessions.registerRoutes(routes);
    auto const server = TRY(http::Server::listen(0, std::bind_front(&api::RouteTable::serve, &routes), silentLog()));
    // The thread is declared last, so it is joined before anything it uses goes away. The join
    // waits for serve() to return, so nothing between here and the shutdown may leave the function
    // early.
    std::jthread const serving([&] { (void)server->serve(); });

    http::ClientRequest request { .method = "POST",
        .url = fmt::format("http://127.0.0.1:{}/ai-runtime/session/{}/turn", server->port(), ledger.session.ID),
        .body = json::encode(json::Object { { "SegmentID", ledger.session.SegmentID }, { "RequestID", "turn" },
            { "Profile", "chat" }, { "Operation", "respond" }, { "Input", "Hi" } }) };
    request.headers.set("Origin", "zelvik-app://localhost");
    Result<http::ClientResponse> response;
    // The time runs until the client has the complete response, so it includes storing and sending
    // every event.
    auto const time = timed([&] { response = http::send(Context::background(), request); });
    server->shutdown({});

    // Expects three line breaks for each of 5,001 messages, the 5,000 events and one more: 15,003
    // in all.
    if (std::ranges::count(TRY(std::move(response)).body, '\n') != 3 * (eventsPerTurn + 1))
        return fail("the client did not get every event");
    TRY(ledger.expectEvents(eventsPerTurn));
    return time;
}

// SQLite's own interface, with the pool's pragmas.
class BareConnection {
public:
    // Opens a second connection to the database that the ledger has already created, so the tables
    // exist. Without SQLite's mutex, the connection must not be used by two threads at a time.
    explicit BareConnection(Path const& path)
    {
        sqlite3_open_v2(path.c_str(), &handle_, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, nullptr);
        sqlite3_exec(handle_, "PRAGMA foreign_keys=ON; PRAGMA synchronous=NORMAL", nullptr, nullptr, nullptr);
    }
    // A copy would finalize the same statements and close the same handle a second time.
    BareConnection(BareConnection const&) = delete;
    ~BareConnection()
    {
        // The statements go first: sqlite3_close refuses to close a connection that still has
        // some.
        for (auto const& [sql, statement] : statements_)
            sqlite3_finalize(statement);
        sqlite3_close(handle_);
    }

    // Prepares a statement on its first use and keeps it, so later calls only bind, step and
    // reset. Results are not looked at; an insert that failed shows up in the count at the end of
    // timeBareAppends.
    void run(char const* sql, auto const&... arguments)
    {
        // The map compares addresses, not text. A statement is only found again if the caller
        // passes the same constant each time.
        auto& statement = statements_[sql];
        if (!statement)
            sqlite3_prepare_v2(handle_, sql, -1, &statement, nullptr);
        // The fold runs from left to right, so the arguments get the positions 1, 2, 3 and so on,
        // as SQLite counts them. Without arguments, as for "COMMIT", the variable is unused.
        [[maybe_unused]] int position = 0;
        (bind(statement, ++position, arguments), ...);
        // One step completes a statement that returns no rows, and reads the first row of a query.
        sqlite3_step(statement);
        // A statement has to be reset before it can be bound again.
        sqlite3_reset(statement);
    }

private:
    static void bind(sqlite3_stmt* statement, int position, std::uint64_t number)
    {
        sqlite3_bind_int64(statement, position, static_cast<std::int64_t>(number));
    }
    static void bind(sqlite3_stmt* statement, int position, std::string_view text)
    {
        // SQLITE_STATIC means that SQLite keeps the pointer instead of copying the text, so the
        // text has to stay alive until run() has made its step.
        sqlite3_bind_text(statement, position, text.data(), static_cast<int>(text.size()), SQLITE_STATIC);
    }

    sqlite3* handle_ = nullptr;
    std::map<char const*, sqlite3_stmt*> statements_;
};

// The baseline for a turn: the ledger's append statements, with no runtime, adapter or HTTP around
// them.
Result<double> timeBareAppends()
{
    namespace statements = runtime::appendStatements;
    Ledger const ledger;
    BareConnection bare(ledger.home / "cache.db");
    auto const& session = ledger.session.ID;
    auto const& segment = ledger.session.SegmentID;
    auto const data = json::encode(delta());
    auto const time = timed([&] {
        // The numbers start at 1 because the session has no events yet.
        for (std::uint64_t sequence = 1; sequence <= eventsPerTurn; ++sequence) {
            auto const id = fmt::format("0123456789abcdef-{}", sequence);
            auto const now = formatRfc3339(systemClock().now());
            // Each event has a transaction of its own, so the cost of 5,000 commits is part of the
            // baseline. IMMEDIATE takes the write lock at once rather than at the first write.
            bare.run("BEGIN IMMEDIATE");
            bare.run(statements::findDelivery, session, id, scope.TenantID, scope.UserID);
            bare.run(statements::readSequence, session, segment, scope.TenantID, scope.UserID);
            bare.run(statements::writeSequence, sequence, now, session);
            bare.run(statements::insertEvent, session, scope.TenantID, scope.UserID, segment, sequence, id,
                EventKind::messageDelta, data, now);
            bare.run("COMMIT");
        }
    });
    TRY(ledger.expectEvents(eventsPerTurn));
    return time;
}

Result<> measureThroughput()
{
    std::vector<double> ours, bare;
    for (int round = 0; round < 5; ++round) {
        // Turns milliseconds per turn into events per second: 5,000 events in 250 ms are 20,000
        // per second.
        ours.push_back(eventsPerTurn * 1000 / TRY(timeTurn()));
        bare.push_back(eventsPerTurn * 1000 / TRY(timeBareAppends()));
    }
    // Here a higher figure is better, so the comparison goes the other way than in the other rows.
    print(
        { "Events through a whole turn", fmt::format("{:.0f} /s", median(ours)), fmt::format("{:.0f} /s", median(bare)),
            "the same statements on bare SQLite", "at least half", median(ours) >= median(bare) / 2 });
    return {};
}

// ---- A large ledger

// Turns of 500 events, each with a random prefix for its event ids.
Result<> fill(Ledger const& ledger, int count)
{
    auto const insert = [&](sqlite::Connection& connection) -> Result<> {
        // Row n + 1 inherits the prefix unless n is a multiple of 500, so rows 1 to 500 share one
        // and row 501 gets a new one. The recursion stops at `count`, which is bound first because
        // its question mark comes first in the text.
        TRY(connection.run(R"(
            WITH RECURSIVE events (n, prefix) AS (
                SELECT 1, hex(randomblob(8))
                UNION ALL SELECT n + 1, IIF(n % 500, prefix, hex(randomblob(8))) FROM events WHERE n < ?)
            INSERT INTO ai_runtime_events (session_id, tenant_id, owner_user_id, segment_id, sequence, delivery_id, kind,
                sanitized_data_json, occurred_at)
            SELECT ?, ?, ?, ?, n, prefix || '-' || n, 'message.delta', ?, ? FROM events)",
            count, ledger.session.ID, scope.TenantID, scope.UserID, ledger.session.SegmentID, json::encode(delta()),
            formatRfc3339(systemClock().now())));
        // The session has to know the last sequence number, or the next append would reuse one
        // that is taken. There is only one session, so no condition is needed.
        TRY(connection.run("UPDATE ai_runtime_sessions SET last_event_sequence = ?", count));
        return {};
    };
    TRY(ledger.db->write(Context::background(), insert));
    return ledger.expectEvents(count);
}

// The round makes the event id unique within a ledger. Its prefix lies in the middle of the range
// of the random ones, so the id sorts among the existing ids rather than after them.
Result<double> timeAppend(Ledger const& ledger, int round)
{
    EventEnvelope const event {
        .EventID = fmt::format("8000000000000000-{}", round), .Kind = EventKind::messageDelta, .Data = delta()
    };
    Result<EventEnvelope> stored;
    auto const time = timed([&] {
        stored = ledger.store->AppendEvent({ scope, ledger.session.ID, ledger.session.SegmentID }, event);
    });
    TRY(std::move(stored));
    return time;
}

Result<double> timeReplay(Ledger const& ledger, std::uint64_t after)
{
    Result<std::vector<EventEnvelope>> page;
    auto const time
        = timed([&] { page = ledger.store->ListEvents(scope, ledger.session.ID, after, runtime::maxEventsPerPage); });
    // A short page would be quicker to read and make the replay look better than it is.
    if (std::ssize(TRY(std::move(page))) != runtime::maxEventsPerPage)
        return fail("the page is not full");
    return time;
}

Result<> measureGrowth()
{
    struct {
        int size;
        Ledger ledger {};
        std::vector<double> appends {}, replays {};
    } small { 1'000 }, large { 1'000'000 };
    // Without a seed, the generator gives the same positions in every run.
    std::mt19937 random;
    for (auto* const each : { &small, &large })
        TRY(fill(each->ledger, each->size));
    for (int round = 0; round < 200; ++round) {
        // Leaves at least a full page after the position: with pages of 500, the small ledger is
        // read from 0 to 499 of its 1,000 events.
        for (auto* const each : { &small, &large })
            each->replays.push_back(TRY(timeReplay(each->ledger, random() % (each->size - runtime::maxEventsPerPage))));
    }
    // The appends come after all the replays, so those see the ledgers at their exact sizes. By
    // the end, the small one has grown to 1,200 events.
    for (int round = 0; round < 200; ++round) {
        for (auto* const each : { &small, &large })
            each->appends.push_back(TRY(timeAppend(each->ledger, round)));
    }
    // The limit is on growth, not on the time itself: if an append takes 0.10 ms in the small
    // ledger, it may take 0.15 ms in the large one.
    auto const show = [](char const* name, double inLarge, double inSmall) {
        print({ name, formatTime(inLarge), formatTime(inSmall), "with 1,000 events", "1.5 times",
            inLarge <= 1.5 * inSmall });
    };
    show("Append to a ledger of 1,000,000 events", median(large.appends), median(small.appends));
    show("Replay 500 of 1,000,000 events", median(large.replays), median(small.replays));
    return {};
}

// ---- Starting with many finished turns

Result<> addFinishedTurns(Ledger const& ledger, int count)
{
    auto const insert = [&](sqlite::Connection& connection) -> Result<> {
        // The running number becomes the request id, so no two turns of the session share one. All
        // turns are 'completed', so none is left in a running state.
        TRY(connection.run(R"(
            WITH RECURSIVE turns (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM turns WHERE n < ?)
            INSERT INTO ai_runtime_turns (session_id, tenant_id, owner_user_id, request_id, segment_id, status,
                effect_state, created_at, updated_at)
            SELECT ?, ?, ?, n, ?, 'completed', 'started', '', '' FROM turns)",
            count, ledger.session.ID, scope.TenantID, scope.UserID, ledger.session.SegmentID));
        return {};
    };
    return ledger.db->write(Context::background(), insert);
}

// What a daemon asks the ledger before it serves requests.
Result<double> timeStart(Ledger const& ledger)
{
    Result<> done;
    auto const time = timed([&] {
        // The inner lambda is called at once; it lets TRY end the work early without leaving
        // timeStart, and its result survives in `done`.
        done = [&]() -> Result<> {
            TRY(ledger.store->RecoverRunningTurns());
            TRY(ledger.store->ClaimRecoveringTurns(scope, 25));
            return {};
        }();
    });
    TRY(std::move(done));
    return time;
}

Result<> measureStart()
{
    Ledger const small, large;
    TRY(addFinishedTurns(small, 100));
    TRY(addFinishedTurns(large, 100'000));
    std::vector<double> inSmall, inLarge;
    for (auto const* ledger : { &small, &large })
        TRY(ledger->store->dropOldRequests(Context::background())); // as the first start does
    // Both ledgers are measured in every round, so that a change in the computer's load affects
    // them alike.
    for (int round = 0; round < 200; ++round) {
        inSmall.push_back(TRY(timeStart(small)));
        inLarge.push_back(TRY(timeStart(large)));
    }
    print({ "Start with 100,000 finished turns", formatTime(median(inLarge)), formatTime(median(inSmall)),
        "with 100 turns", "1.5 times", median(inLarge) <= 1.5 * median(inSmall) });
    return {};
}

Result<> measureLedger()
{
    // Every part creates its own ledgers, so none sees the rows of another.
    TRY(measureThroughput());
    TRY(measureGrowth());
    return measureStart();
}

Benchmark const benchmark("ledger", measureLedger);

} // namespace

} // namespace zelvik::bench
