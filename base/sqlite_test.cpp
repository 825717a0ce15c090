/*
 * Tests the connection pool on real database files, each test in a temporary folder of its own.
 * Most tests open a pool, create one table of unique names, provoke a conflict, cancellation or
 * failure, and then read the names back to see what was committed. A second pool on the same file
 * acts as another process, because the two share nothing but SQLite's locks; the last test forks
 * real ones. Threads are joined by the destructors of their std::jthread objects, so the order of
 * declarations and scopes decides what is still alive or locked while they run.
 */
#include "base/sqlite.h"

#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <set>
#include <sqlite3.h>
#include <stdexcept>
#include <sys/mount.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace zelvik::sqlite {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// Queries that never finish.
constexpr auto endless = "WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT i FROM n";
// Gives no first row, so a single next() runs until it is interrupted. The query above delivers a
// row at each step instead.
constexpr auto endlessCount = "WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT count(*) FROM n";

class SqliteTest : public testing::Test {
protected:
    SqliteTest()
    {
        // mkdtemp() replaces the X characters in place, so it needs a string that can be modified.
        std::string pattern = std::filesystem::temp_directory_path() / "zelvik-sqlite-XXXXXX";
        folder_ = mkdtemp(pattern.data());
    }
    ~SqliteTest() override { std::filesystem::remove_all(folder_); }

    // Each call opens a separate pool on the same file, so pools from two calls compete for the
    // write lock through SQLite alone.
    std::unique_ptr<Pool> openPool(Duration busyTimeout = 60s)
    {
        auto pool = Pool::open(folder_ / "test.db", busyTimeout);
        EXPECT_TRUE(pool) << pool.error().text();
        return *std::move(pool);
    }

    // Commits one name in a transaction of its own. A name that is already in the table violates
    // its UNIQUE constraint and gives an error.
    static Result<> insert(Pool& pool, std::string_view name, Context const& context = Context::background())
    {
        return pool.write(context, [&](Connection& connection) -> Result<> {
            TRY(connection.run("INSERT INTO names (name) VALUES (?)", name));
            return {};
        });
    }

    static std::vector<std::string> names(Pool& pool)
    {
        std::vector<std::string> all;
        auto rows = pool.read(Context::background(), "SELECT name FROM names ORDER BY id");
        while (rows && rows->next().value())
            all.emplace_back(rows->text(0));
        return all;
    }

    // IF NOT EXISTS lets several processes call this on the same file. The id is SQLite's row id,
    // so it is also what lastInsertedId() returns.
    static Result<> createTable(Pool& pool)
    {
        return pool.write(Context::background(), [](Connection& connection) {
            return connection.script("CREATE TABLE IF NOT EXISTS names (id INTEGER PRIMARY KEY, name TEXT UNIQUE)");
        });
    }

    std::filesystem::path folder_;
    Context const context_ = Context::background();
};

TEST_F(SqliteTest, RoundTripsEveryType)
{
    auto const pool = openPool();
    // A default view has a null data pointer, which SQLite would bind as NULL if it were passed on
    // unchanged.
    std::string_view const nullView;
    // The length of 3 includes the zero byte. Code that stopped at a terminator would return just
    // "a".
    std::string_view const withZero("a\0b", 3);
    std::string const folder = "as a string";
    auto rows = pool->read(context_, "SELECT ?, ?, ?, ?, ?, ?, ?, ?, ?, typeof(?), typeof(?)", INT64_MIN, UINT64_MAX,
        true, 0.1, withZero, folder, std::optional<int>(), std::optional<int>(7), Blob { withZero }, nullView,
        Blob { nullView });
    ASSERT_TRUE(rows) << rows.error().text();
    ASSERT_TRUE(rows->next().value());
    EXPECT_EQ(rows->integer(0), INT64_MIN);
    // UINT64_MAX is stored as the signed value -1, and casting it back restores the original bits.
    EXPECT_EQ(static_cast<std::uint64_t>(rows->integer(1)), UINT64_MAX);
    EXPECT_EQ(rows->integer(2), 1);
    EXPECT_EQ(rows->real(3), 0.1);
    EXPECT_EQ(rows->text(4), withZero);
    EXPECT_EQ(rows->text(5), "as a string");
    EXPECT_TRUE(rows->isNull(6));
    EXPECT_EQ(rows->text(6), "");
    EXPECT_EQ(rows->integer(7), 7);
    EXPECT_EQ(rows->blob(8), withZero);
    EXPECT_EQ(rows->text(9), "text") << "an empty string is not NULL";
    EXPECT_EQ(rows->text(10), "blob");
    EXPECT_FALSE(rows->next().value());
    // Stepping a finished SQLite statement again would restart it, so the rows have to remember
    // that they have ended.
    EXPECT_FALSE(rows->next().value()) << "it does not start again";
}

TEST_F(SqliteTest, RollsBackAFailedTransaction)
{
    auto const pool = openPool();
    ASSERT_TRUE(createTable(*pool));
    ASSERT_TRUE(insert(*pool, "first"));

    // Inserts "second" and then lets the given function fail in its own way. Without AUTOINCREMENT
    // the next id is the largest one plus one, so the expected id 2 also shows that the previous
    // attempt left no row behind.
    auto const attempt = [&](std::function<Result<>(Connection&)> const& then, Context const& context) {
        return pool->write(context, [&](Connection& connection) -> Result<> {
            EXPECT_EQ(connection.run("INSERT INTO names (name) VALUES (?)", "second"), 1);
            EXPECT_EQ(connection.lastInsertedId(), 2);
            return then(connection);
        });
    };
    EXPECT_EQ(attempt([](auto&) { return fail("no"); }, context_).error().text(), "no");
    EXPECT_THROW(
        (void)attempt([](auto&) -> Result<> { throw std::runtime_error("no"); }, context_), std::runtime_error);

    // The function itself succeeds here. The context ends before the commit, and that alone has to
    // undo the insert.
    Cancellation cancellation(context_);
    auto const cancel = [&](auto&) -> Result<> {
        cancellation.cancel();
        return {};
    };
    EXPECT_TRUE(attempt(cancel, cancellation.context()).error().is(Cause::Cancelled));

    // This conflict rolls back the whole transaction. Later statements must not be committed either.
    auto const continueAfterRollback = [](Connection& connection) -> Result<> {
        // OR ROLLBACK ends the transaction, so SQLite would commit 'third' at once by itself if
        // start() did not refuse it. Although the function then returns success, starting COMMIT
        // fails for the same reason.
        EXPECT_FALSE(connection.run("INSERT OR ROLLBACK INTO names (name) VALUES ('first')"));
        EXPECT_FALSE(connection.run("INSERT INTO names (name) VALUES ('third')"));
        return {};
    };
    EXPECT_THAT(attempt(continueAfterRollback, context_).error().text(), HasSubstr("rolled back"));

    // This violation is only detected at commit.
    auto const violateForeignKey = [](Connection& connection) {
        // A deferred foreign key is checked by COMMIT. SQLite leaves the transaction open when
        // that fails, so an explicit rollback has to remove both the table and its row.
        return connection.script(
            "CREATE TABLE children (name TEXT REFERENCES names (name) DEFERRABLE INITIALLY DEFERRED);"
            "INSERT INTO children VALUES ('nobody')");
    };
    EXPECT_EQ(attempt(violateForeignKey, context_).error().code(), SQLITE_CONSTRAINT);

    EXPECT_THAT(names(*pool), ElementsAre("first"));
    // Succeeds only if no attempt has kept the unique name or the write lock.
    EXPECT_TRUE(insert(*pool, "second"));
}

TEST_F(SqliteTest, ReadsWhileReadingAndWriting)
{
    auto const pool = openPool();
    ASSERT_TRUE(createTable(*pool));
    ASSERT_TRUE(insert(*pool, "before"));

    // Every entry holds a connection of its own until its rows end, so twenty are in use at once.
    std::vector<Rows> open;
    for (int depth = 0; depth < 20; ++depth) {
        open.push_back(pool->read(context_, "SELECT name FROM names").value());
        ASSERT_TRUE(open.back().next().value());
    }
    ASSERT_TRUE(insert(*pool, "after"));
    // The oldest reader began when the table had one row, and it must not see the one committed
    // since.
    EXPECT_FALSE(open.front().next().value()) << "rows come from one snapshot";
    EXPECT_THAT(names(*pool), ElementsAre("before", "after"));
}

TEST_F(SqliteTest, VersionChangesWithEveryCommit)
{
    auto const pool = openPool();
    auto const another = openPool(); // as if from another process
    ASSERT_TRUE(createTable(*pool));
    // Starts with one version and no names, and each insert adds one of both. After the three
    // inserts there are four versions and three names, which is why the check below subtracts one.
    // The set's size also gives each name a different number.
    std::set<std::int64_t> versions { pool->version(context_).value() };
    for (auto* const writer : { pool.get(), another.get(), pool.get() }) {
        ASSERT_TRUE(insert(*writer, fmt::format("{}", versions.size())));
        EXPECT_TRUE(versions.insert(pool->version(context_).value()).second);
        EXPECT_EQ(names(*pool).size(), versions.size() - 1);
        EXPECT_FALSE(versions.insert(pool->version(context_).value()).second) << "reading changes nothing";
    }
    // A closed pool must give an error rather than the last number it knew.
    pool->close();
    EXPECT_TRUE(pool->version(context_).error().is(Cause::Closed));
}

TEST_F(SqliteTest, RefusesInvalidCalls)
{
    auto const pool = openPool();
    ASSERT_TRUE(createTable(*pool));
    // The calls run while the array is being initialized, and the loop then checks their errors.
    // DELETE with RETURNING yields rows like a query but changes data, so read() has to refuse it.
    struct {
        Result<Rows> result;
        char const* message;
    } const cases[] = {
        { pool->read(context_, "SELEKT 1"), "syntax error" },
        { pool->read(context_, "SELECT 1; DELETE FROM names"), "expected one statement" },
        { pool->read(context_, " "), "expected one statement" },
        { pool->read(context_, "SELECT ?"), "expected 1 arguments, not 0" },
        { pool->read(context_, "SELECT ?", 1, 2), "expected 1 arguments, not 2" },
        { pool->read(context_, "DELETE FROM names RETURNING id"), "not a statement for reading" },
    };
    for (auto const& [result, message] : cases) {
        ASSERT_FALSE(result) << message;
        EXPECT_THAT(result.error().text(), HasSubstr(message));
    }
    EXPECT_EQ(pool->read(context_, "SELECT * FROM nowhere").error().code(), SQLITE_ERROR);
    EXPECT_TRUE(pool->read(context_, "SELECT 1; ")) << "one statement may end with its semicolon";

    // The inner write would wait for a lock that its own caller holds, so it must fail at once
    // instead of blocking.
    auto const nested = [&](Connection&) { return insert(*pool, "x"); };
    EXPECT_THAT(pool->write(context_, nested).error().text(), HasSubstr("within another"));
    // The same function is refused in a view, where query_only is on, and accepted in a write
    // afterwards.
    auto const change = [](Connection& connection) { return connection.script("DELETE FROM names"); };
    EXPECT_EQ(pool->view(context_, change).error().code(), SQLITE_READONLY);
    EXPECT_TRUE(pool->write(context_, change)) << "the same connection may write again";
}

TEST_F(SqliteTest, StopsAQueryWithItsContext)
{
    auto const pool = openPool();
    // The timeout starts with this call, but the counting happens in next(), so that is where the
    // error appears.
    auto late = pool->read(context_.withTimeout(20ms), endlessCount);
    EXPECT_TRUE(late->next().error().is(Cause::DeadlineExceeded));

    Cancellation cancellation(context_);
    auto rows = pool->read(cancellation.context(), endlessCount);
    // Declared after the cancellation, so it is joined before the object that it uses is
    // destroyed. If it cancels before next() has begun, the check ahead of the first step gives
    // the same error.
    std::jthread const canceller([&] {
        std::this_thread::sleep_for(5ms);
        cancellation.cancel();
    });
    EXPECT_TRUE(rows->next().error().is(Cause::Cancelled));
    EXPECT_TRUE(pool->read(cancellation.context(), "SELECT 1").error().is(Cause::Cancelled));
    EXPECT_TRUE(pool->read(context_, "SELECT 1")->next().value()) << "the connection is reusable";
}

TEST_F(SqliteTest, WaitsForAnotherWriter)
{
    auto const pool = openPool();
    ASSERT_TRUE(createTable(*pool));
    auto const longTimeout = openPool();
    auto const shortTimeout = openPool(1ms);

    // Runs while the outer transaction holds the write lock. The threads are joined when the
    // vector is destroyed, which is before the commit, so none of their inserts can get the lock.
    auto const whileWriting = [&](Connection&) -> Result<> {
        std::vector<std::jthread> others;
        for (auto* const other : { pool.get(), longTimeout.get() }) { // within the process, and as if from another one
            others.emplace_back([this, other] {
                EXPECT_TRUE(insert(*other, "late", context_.withTimeout(10ms)).error().is(Cause::DeadlineExceeded));
                Cancellation cancellation(context_);
                std::jthread const canceller([&] { cancellation.cancel(); });
                EXPECT_TRUE(insert(*other, "cancelled", cancellation.context()).error().is(Cause::Cancelled));
            });
        }
        // Neither a context nor the pool has ended here, so SQLite's own code comes through once
        // the millisecond is over.
        EXPECT_EQ(insert(*shortTimeout, "refused").error().code(), SQLITE_BUSY);
        return {};
    };
    ASSERT_TRUE(pool->write(context_, whileWriting));
    EXPECT_THAT(names(*pool), IsEmpty());

    // Declared outside the function because the thread can finish only after the commit releases
    // the lock. Joining it inside would block until its insert timed out.
    std::jthread waiting;
    auto const beginAnother = [&](Connection& connection) -> Result<> {
        waiting = std::jthread([&] { EXPECT_TRUE(insert(*longTimeout, "second")); });
        // Gives the thread time to start waiting. The names come out in the same order even if it
        // starts late, since this transaction has held the lock from its beginning.
        std::this_thread::sleep_for(5ms);
        TRY(connection.run("INSERT INTO names (name) VALUES ('first')"));
        return {};
    };
    ASSERT_TRUE(pool->write(context_, beginAnother));
    waiting.join();
    EXPECT_THAT(names(*pool), ElementsAre("first", "second"));
}

TEST_F(SqliteTest, CloseInterruptsRunningCalls)
{
    auto pool = openPool();
    ASSERT_TRUE(createTable(*pool));
    // These rows stay open during the whole test, so one connection is still in use when the pool
    // is closed and destroyed.
    auto rows = pool->read(context_, endless);
    ASSERT_TRUE(rows->next().value());

    auto const closeWhileWriting = [&](Connection& connection) -> Result<> {
        // Waits for the lock that the surrounding transaction holds, and close() has to wake it
        // with an error.
        std::jthread const waiting([&] { EXPECT_TRUE(insert(*pool, "x").error().is(Cause::Closed)); });
        std::this_thread::sleep_for(5ms);
        pool->close();
        EXPECT_TRUE(connection.run("DELETE FROM names").error().is(Cause::Closed));
        return {};
    };
    // The function returns success, but a closed pool must not commit.
    EXPECT_TRUE(pool->write(context_, closeWhileWriting).error().is(Cause::Closed));
    EXPECT_TRUE(pool->read(context_, "SELECT 1").error().is(Cause::Closed));
    pool->close();
    pool.reset();
    // The connection must outlive the pool for this call to work. The failure also has to give the
    // connection back, since the object holding the rows still exists when the log is checked.
    EXPECT_TRUE(rows->next().error().is(Cause::Closed));
    EXPECT_FALSE(std::filesystem::exists(folder_ / "test.db-wal")) << "closing the last connection removes the log";
}

TEST_F(SqliteTest, NamesTheStepThatFailed)
{
    // SQLite creates a missing file but not a missing folder. The second path is a folder itself,
    // which can't be opened as a database.
    EXPECT_THAT(Pool::open(folder_ / "missing" / "test.db").error().text(), HasSubstr("open: unable to open"));
    EXPECT_THAT(Pool::open(folder_).error().text(), HasSubstr("open: unable to open"));
}

// Runs the function in several child processes at once and counts those that fail.
int failuresInProcesses(int count, std::function<bool()> const& succeeds)
{
    std::vector<pid_t> children;
    for (int i = 0; i < count; ++i) {
        // The child leaves through _exit(), so it does not return into the test framework or run
        // the fixture's destructor, which would delete the folder that the processes share.
        pid_t const child = fork();
        if (child == 0)
            _exit(succeeds() ? 0 : 1);
        children.push_back(child);
    }
    int failures = 0;
    for (pid_t const child : children) {
        int status = 0;
        waitpid(child, &status, 0);
        // The status is non-zero both for exit code 1 and for a child killed by a signal.
        failures += status != 0;
    }
    return failures;
}

TEST_F(SqliteTest, SaysThatTheFullTextIndexIsDamaged)
{
    // Emptying the texts_data table, where FTS5 keeps its index, damages the index while the
    // database file itself stays valid. The temporary pool is closed at the end of this statement,
    // so the next one has to load the index from the file.
    auto const damage = openPool()->write(context_, [](Connection& connection) {
        return connection.script("CREATE VIRTUAL TABLE texts USING fts5(text); DELETE FROM texts_data");
    });
    ASSERT_TRUE(damage);
    auto const pool = openPool();
    // Called on the spot, so that TRY can return an error from either read() or next() into one
    // result.
    auto const row = [&]() -> Result<bool> {
        auto rows = TRY(pool->read(context_, "SELECT * FROM texts"));
        return rows.next(); // newer versions of SQLite notice it only here
    }();
    ASSERT_FALSE(row);
    EXPECT_THAT(row.error().text(), ::testing::EndsWith(": database disk image is malformed"));
}

TEST_F(SqliteTest, SaysThatItCannotOpenBecauseTheDiskIsFull)
{
    // Runs in a thread of its own because unshare() changes the mounts of the calling thread
    // alone. The fixture's destructor still sees the ordinary folder.
    auto const open = [&] { // on a small disk that only this thread sees
        // Making the mounts private keeps the small disk from spreading to the rest of the system.
        if (unshare(CLONE_NEWNS) != 0 || mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0)
            GTEST_SKIP() << "requires root, and mounts of its own";
        ASSERT_EQ(mount("none", folder_.c_str(), "tmpfs", 0, "size=256k"), 0);
        // Creates the database while there is still room and closes it again. The later open
        // therefore finds the file but no space for what else it has to write.
        openPool();
        // Writes 1 MiB to a disk of 256 KiB. The write is meant to fall short, so its result is
        // not checked.
        std::ofstream(folder_ / "film") << std::string(1 << 20, 'x');
        auto const pool = Pool::open(folder_ / "test.db");
        ASSERT_FALSE(pool);
        EXPECT_THAT(pool.error().text(), HasSubstr("no space left on device"));
    };
    // The temporary thread object is joined at the end of this statement, before the test returns.
    std::jthread { open };
}

TEST_F(SqliteTest, CommitsAllWritesFromThreadsAndProcesses)
{
    constexpr int processes = 2, threads = 8, writes = 40;
    // Runs in each child after the fork, so every process opens its own pool. SQLite connections
    // must not be carried across a fork.
    auto const work = [&] {
        auto const pool = openPool();
        std::atomic<int> failures = !createTable(*pool);
        {
            // The inner scope joins all writers before the failures are read.
            std::vector<std::jthread> writers;
            for (int thread = 0; thread < threads; ++thread) {
                writers.emplace_back([&, thread] {
                    // The process id, thread and index make each name unique, so a failed insert
                    // can't be a mere duplicate.
                    for (int i = 0; i < writes; ++i)
                        failures += !insert(*pool, fmt::format("{} {} {}", getpid(), thread, i));
                });
            }
        }
        return failures == 0;
    };
    EXPECT_EQ(failuresInProcesses(processes, work), 0);
    // Expects 2 * 8 * 40 = 640 rows, so a lost write shows up even if its insert reported success.
    EXPECT_EQ(names(*openPool()).size(), processes * threads * writes);
}

} // namespace
} // namespace zelvik::sqlite
