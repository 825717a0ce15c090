#include "base/sqlite.h"
#include "benchmarks.h"
#include "figures.h"
#include "programs.h"
#include "testing/temporary_home.h"

#include <array>
#include <sqlite3.h>
#include <thread>

namespace zelvik::bench {

namespace {

constexpr int processes = 2;
constexpr int threads = 8;
constexpr int notes = 625; // per thread
constexpr int allNotes = processes * threads * notes;

constexpr auto table = "CREATE TABLE notes (id INTEGER PRIMARY KEY, author INTEGER NOT NULL, text TEXT NOT NULL)";
constexpr auto insert = "INSERT INTO notes (author, text) VALUES (?, ?)";
constexpr std::string_view text = "The kettle is descaled and back in the kitchen.";

Result<> writeWithPool(sqlite::Pool& pool, int author)
{
    return pool.write(Context::background(), [&](sqlite::Connection& connection) -> Result<> {
        TRY(connection.run(insert, author, text));
        return {};
    });
}

// The baseline: the SQLite C API with its busy timeout.
class BareConnection {
public:
    explicit BareConnection(std::string const& path)
    {
        sqlite3_open(path.c_str(), &handle_);
        sqlite3_busy_timeout(handle_, 10'000);
        sqlite3_exec(handle_, "PRAGMA synchronous=NORMAL", nullptr, nullptr, nullptr);
        sqlite3_prepare_v2(handle_, insert, -1, &insert_, nullptr);
    }
    BareConnection(BareConnection const&) = delete;
    ~BareConnection()
    {
        sqlite3_finalize(insert_);
        sqlite3_close(handle_);
    }

    bool write(int author)
    {
        if (sqlite3_exec(handle_, "BEGIN IMMEDIATE", nullptr, nullptr, nullptr) != SQLITE_OK)
            return false;
        sqlite3_bind_int(insert_, 1, author);
        sqlite3_bind_text(insert_, 2, text.data(), static_cast<int>(text.size()), SQLITE_STATIC);
        bool const done = sqlite3_step(insert_) == SQLITE_DONE;
        sqlite3_reset(insert_);
        return sqlite3_exec(handle_, done ? "COMMIT" : "ROLLBACK", nullptr, nullptr, nullptr) == SQLITE_OK && done;
    }

private:
    sqlite3* handle_ = nullptr;
    sqlite3_stmt* insert_ = nullptr;
};

void onAllThreads(std::function<void(int author)> const& work)
{
    std::vector<std::jthread> running;
    for (int author = 0; author < threads; ++author)
        running.emplace_back([&, author] { work(author); });
}

struct Outcome {
    std::int64_t stored = 0;
    double time = 0;
    std::string text() const { return fmt::format("{} in {}", stored, formatTime(time)); }
};

Result<Outcome> writeAllNotes(std::string const& method)
{
    testing::TemporaryHome const home;
    auto const path = (home / "notes.db").string();
    auto const pool = TRY(sqlite::Pool::open(path));
    TRY(pool->write(Context::background(), [](sqlite::Connection& connection) { return connection.script(table); }));

    std::array<Result<std::string>, processes> ended;
    Outcome outcome;
    outcome.time = timed([&] {
        std::vector<std::jthread> waiting;
        for (auto& output : ended)
            waiting.emplace_back([&] { output = outputOf(subcommand({ "write-notes", method, path })); });
    });
    for (auto& output : ended)
        TRY(std::move(output));

    auto rows = TRY(pool->read(Context::background(), "SELECT COUNT(*) FROM notes"));
    TRY(rows.next());
    outcome.stored = rows.integer(0);
    return outcome;
}

// There are no retries, so a failed write shows up as a missing row.
Result<> writeNotes(Arguments const& arguments)
{
    auto const& path = arguments.at(1);
    if (arguments.at(0) == "pool") {
        auto const pool = TRY(sqlite::Pool::open(path));
        onAllThreads([&](int author) {
            for (int i = 0; i < notes; ++i)
                (void)writeWithPool(*pool, author);
        });
    } else {
        onAllThreads([&](int author) {
            BareConnection connection(path);
            for (int i = 0; i < notes; ++i)
                connection.write(author);
        });
    }
    return {};
}

Result<> measureWriting()
{
    auto const ours = TRY(writeAllNotes("pool"));
    auto const theirs = TRY(writeAllNotes("bare"));
    print({ fmt::format("Writes by {} processes, {} threads each", processes, threads), ours.text(), theirs.text(),
        "SQLite with a busy timeout", fmt::format("all {}", allNotes), ours.stored == allNotes });
    return {};
}

Benchmark const benchmark("writing", measureWriting);
Subcommand const writeNotesCommand("write-notes", writeNotes);

} // namespace

} // namespace zelvik::bench
