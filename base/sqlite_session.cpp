/*
 * Runs SQL on one SQLite connection and turns SQLite's result codes into errors. A statement is
 * taken from the cache or compiled, gets its arguments bound, is stepped, and is reset when its
 * owner lets go of it; a transaction sends its BEGIN, its work and its COMMIT along the same path.
 * While SQLite computes or waits for a lock it calls back into the session, which checks the same
 * closed flag and context as between steps. The transaction state decides whether a cancellation
 * may still stop a statement. The file has to be opened before anything else, because the rest
 * uses its handle.
 */
#include "base/sqlite_session.h"

#include "base/text.h"

#include <algorithm>
#include <cerrno>
#include <utility>

namespace zelvik::sqlite {

namespace {

constexpr std::size_t maxCachedStatements = 32;
constexpr int progressInterval = 1000; // instructions; about ten microseconds

int bind(sqlite3_stmt* statement, int position, Argument const& argument, Arguments lifetime)
{
    // SQLite binds a null pointer as NULL, and an empty view may have one.
    auto const start = [](std::string_view bytes) { return bytes.data() ? bytes.data() : ""; };
    // SQLITE_STATIC keeps just the pointer, so borrowed bytes must stay in place while the
    // statement runs. SQLITE_TRANSIENT makes SQLite copy them before the bind call returns.
    auto const keep = lifetime == Arguments::Copied ? SQLITE_TRANSIENT : SQLITE_STATIC;

    if (auto const* number = std::get_if<std::int64_t>(&argument))
        return sqlite3_bind_int64(statement, position, *number);
    if (auto const* real = std::get_if<double>(&argument))
        return sqlite3_bind_double(statement, position, *real);
    if (auto const* text = std::get_if<std::string_view>(&argument))
        return sqlite3_bind_text64(statement, position, start(*text), text->size(), keep, SQLITE_UTF8);
    if (auto const* blob = std::get_if<Blob>(&argument))
        return sqlite3_bind_blob64(statement, position, start(blob->bytes), blob->bytes.size(), keep);
    return sqlite3_bind_null(statement, position);
}

} // namespace

Error databaseClosed()
{
    return Error("database is closed", Cause::Closed);
}

Session::Session(std::atomic<bool> const& closed, Duration busyTimeout)
    : closed_(closed)
    , busyTimeout_(busyTimeout)
{
}

Session::~Session()
{
    // sqlite3_close() refuses to close a connection that still has prepared statements. The list
    // would otherwise be destroyed after this body, which is too late.
    statements_.clear();
    sqlite3_close(handle_);
}

Result<> Session::openFile(std::string const& path)
{
    // One thread at a time uses the connection, so SQLite needs no lock of its own for it.
    constexpr int flags = SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX;
    if (int const code = sqlite3_open_v2(path.c_str(), &handle_, flags, nullptr); code != SQLITE_OK)
        return fail(failure(code));
    // Both handlers keep a pointer to this session, so it must stay at the same address while the
    // connection is open.
    sqlite3_progress_handler(handle_, progressInterval, onProgress, this);
    sqlite3_busy_handler(handle_, onBusy, this);
    return {};
}

Result<> Session::applySettings()
{
    TRY(script("PRAGMA foreign_keys=ON; PRAGMA synchronous=NORMAL"));

    // When two processes enable WAL on a new file at the same time, one may get SQLITE_BUSY without the busy handler
    // being called.
    auto const deadline = SteadyClock::now() + busyTimeout_;
    // The deadline is checked after an attempt, so there is at least one, and on a timeout the
    // caller gets SQLite's own error.
    while (true) {
        auto const result = script("PRAGMA journal_mode=WAL");
        if (result || result.error().code() != SQLITE_BUSY || SteadyClock::now() > deadline)
            return result;
        TRY(context_.sleep(std::chrono::milliseconds(1)));
    }
}

Result<Statement*> Session::prepare(std::string_view sql)
{
    // A running statement is skipped even if its text matches, since it has one cursor and one set
    // of arguments. Nested use of the same SQL therefore compiles a second copy.
    auto const cached = std::ranges::find_if(
        statements_, [&](Statement const& statement) { return !statement.running && statement.sql == sql; });
    if (cached != statements_.end()) {
        // Splicing relinks the list node without moving the statement, so pointers to it stay
        // valid.
        statements_.splice(statements_.begin(), statements_, cached);
        return &statements_.front();
    }

    sqlite3_stmt* handle = nullptr;
    char const* rest = nullptr;
    int const code = sqlite3_prepare_v3(
        handle_, sql.data(), static_cast<int>(sql.size()), SQLITE_PREPARE_PERSISTENT, &handle, &rest);
    // Owning the handle before the checks lets every early return finalize it.
    Statement statement { std::string(sql), decltype(Statement::handle)(handle) };
    if (code != SQLITE_OK)
        return fail(failure(code));
    // Blank SQL gives no handle. For "SELECT 1; DELETE FROM names" the rest is " DELETE FROM
    // names", which is refused, while for "SELECT 1; " it is a space and passes.
    if (!handle || !text::trim({ rest, sql.data() + sql.size() }).empty())
        return fail("expected one statement: {}", sql);

    // Evicts the least recently used statement that is not running. If all 32 are running, none is
    // removed and the list grows past the limit.
    if (statements_.size() >= maxCachedStatements) {
        auto const oldest = std::ranges::find(statements_.rbegin(), statements_.rend(), false, &Statement::running);
        if (oldest != statements_.rend())
            statements_.erase(std::next(oldest).base());
    }
    statements_.push_front(std::move(statement));
    return &statements_.front();
}

Result<RunningStatement> Session::start(std::string_view sql, std::span<Argument const> arguments, Arguments lifetime)
{
    // Some errors roll back the whole transaction. Later statements would then be committed individually.
    if (transaction_ == Working && sqlite3_get_autocommit(handle_))
        return fail("the transaction has been rolled back");

    // From here on, every return resets the statement and makes its cache entry available again,
    // including those after a failed bind.
    RunningStatement statement(TRY(prepare(sql)));
    statement->running = true;

    auto* const handle = statement->handle.get();
    // SQLite would read an unbound parameter as NULL without complaint, so the count is checked
    // first.
    if (int const expected = sqlite3_bind_parameter_count(handle); std::cmp_not_equal(expected, arguments.size()))
        return fail("expected {} arguments, not {}: {}", expected, arguments.size(), sql);
    for (int position = 1; auto const& argument : arguments) {
        if (int const code = bind(handle, position++, argument, lifetime); code != SQLITE_OK)
            return fail(failure(code));
    }
    return statement;
}

Result<bool> Session::step(Statement& statement)
{
    // A short statement can finish before the progress handler is first called, so an ended
    // context is also checked here.
    if (transaction_ != Ending && mustStop())
        return fail(failure(SQLITE_INTERRUPT));
    int const code = sqlite3_step(statement.handle.get());
    if (code != SQLITE_ROW && code != SQLITE_DONE)
        return fail(failure(code));
    return code == SQLITE_ROW;
}

Result<std::int64_t> Session::run(std::string_view sql, std::span<Argument const> arguments)
{
    auto const statement = TRY(start(sql, arguments, Arguments::Borrowed));
    while (TRY(step(*statement))) { }
    return sqlite3_changes64(handle_);
}

Result<> Session::script(std::string const& statements)
{
    if (int const code = sqlite3_exec(handle_, statements.c_str(), nullptr, nullptr, nullptr); code != SQLITE_OK)
        return fail(failure(code));
    return {};
}

Result<> Session::transact(std::string_view begin, Pool::Work const& work)
{
    // Declared first, so it runs last: the COMMIT statement is reset before any rollback. It also
    // runs after a successful commit, where it merely clears the state.
    struct RollBack {
        Session& session;
        ~RollBack() { session.endTransaction(); }
    } const unlessCommitted { *this };

    TRY(run(begin, {}));
    // Set after BEGIN, because start() takes autocommit mode in this state as a sign of a lost
    // transaction and would refuse BEGIN itself.
    transaction_ = Working;
    Connection connection(*this);
    TRY(work(connection));

    auto const commit = TRY(start("COMMIT", {}, Arguments::Borrowed));
    // The last point at which a cancellation prevents the commit; step() and onProgress() ignore
    // it once the state is Ending.
    if (mustStop())
        return fail(failure(SQLITE_INTERRUPT));
    transaction_ = Ending;
    TRY(step(*commit));
    return {};
}

Result<> Session::view(Pool::Work const& work)
{
    // Lifts the restriction on every way out, after transact() has ended the transaction, so that
    // the connection can write again.
    struct AllowChanges {
        sqlite3* handle;
        ~AllowChanges() { sqlite3_exec(handle, "PRAGMA query_only=OFF", nullptr, nullptr, nullptr); }
    } const atEnd { handle_ };

    TRY(script("PRAGMA query_only=ON"));
    return transact("BEGIN", work);
}

void Session::endTransaction()
{
    // Set before the rollback, which an ended context would otherwise interrupt through
    // onProgress().
    transaction_ = Ending;
    if (!sqlite3_get_autocommit(handle_))
        sqlite3_exec(handle_, "ROLLBACK", nullptr, nullptr, nullptr);
    transaction_ = NoTransaction;
}

Error Session::failure(int code) const
{
    // SQLITE_INTERRUPT and SQLITE_BUSY may be the result of our own cancellation.
    int const primary = code & 0xff;
    // Extended codes keep the primary one in their low byte: SQLITE_BUSY_SNAPSHOT is 517, and 517
    // & 0xff is 5, SQLITE_BUSY. A closed pool takes precedence over an ended context.
    if (primary == SQLITE_INTERRUPT || primary == SQLITE_BUSY) {
        if (closed_)
            return databaseClosed();
        if (auto const running = context_.check(); !running)
            return running.error();
    }
    std::string text = sqlite3_errmsg(handle_);
    if (primary == SQLITE_IOERR && sqlite3_system_errno(handle_) == ENOSPC)
        text += ": no space left on device"; // SQLite itself says so only when it writes to the database
    if (primary == SQLITE_CORRUPT && !text.contains("malformed"))
        text += ": database disk image is malformed"; // it says only that the full-text index can't be used
    return Error(std::move(text), Cause::Database, primary);
}

// Called periodically while a statement runs. A non-zero result interrupts it.
int Session::onProgress(void* session)
{
    auto const& self = *static_cast<Session*>(session);
    // Interrupting a commit could report a committed transaction as failed.
    return self.transaction_ != Ending && self.mustStop();
}

// Called repeatedly while another connection holds the lock. Returning 0 stops the wait.
int Session::onBusy(void* session, int attempt)
{
    auto& self = *static_cast<Session*>(session);
    if (attempt == 0)
        self.waitingSince_ = SteadyClock::now();
    // Giving up makes SQLite report SQLITE_BUSY, which failure() replaces with the reason for a
    // cancellation. Otherwise the pause grows from 100 microseconds at attempt 0 to one
    // millisecond from attempt 9 on.
    if (self.mustStop() || SteadyClock::now() - self.waitingSince_ > self.busyTimeout_)
        return 0;
    (void)self.context_.sleep(std::min(attempt + 1, 10) * std::chrono::microseconds(100));
    return 1;
}

} // namespace zelvik::sqlite
