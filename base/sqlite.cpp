/*
 * Keeps a pool of SQLite connections and gives out results row by row. A read takes an idle
 * connection or opens one, and its Rows hold on to it until they reach the end or are destroyed,
 * when it goes back to the pool. A write first waits for its turn, one thread at a time, and then
 * leases a connection the same way. Pool and leases share one PoolState, so a connection can still
 * be returned after the Pool is gone.
 */
#include "base/sqlite.h"

#include "base/sqlite_session.h"

#include <condition_variable>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

namespace zelvik::sqlite {

namespace {

constexpr std::size_t maxIdleConnections = 4; // more are opened on demand

std::string_view viewOf(void const* bytes, int size)
{
    return { static_cast<char const*>(bytes), static_cast<std::size_t>(size) };
}

}

// Shared between the pool and the Rows that are still open.
struct PoolState : std::enable_shared_from_this<PoolState> {
    PoolState(std::string file, Duration timeout)
        : path(std::move(file))
        , busyTimeout(timeout)
    {
    }

    // Returns a leased connection to the pool.
    struct ReturnToPool {
        std::shared_ptr<PoolState> pool;
        void operator()(Session*) const;
    };
    using Lease = std::unique_ptr<Session, ReturnToPool>;

    Result<Lease> lease(Context const&);
    Result<std::unique_ptr<Session>> connect(Context const&) const;

    Result<> beginWriting(Context const&);
    void endWriting();

    std::string const path;
    Duration const busyTimeout;
    // Atomic because version() reads it under watcherMutex, not under mutex.
    std::atomic<bool> closed = false;

    std::mutex mutex; // guards the fields below
    std::vector<std::unique_ptr<Session>> idle;
    std::thread::id writer; // one at a time, so that SQLite only has to wait for other processes
    std::condition_variable_any writerFinished;

    std::mutex watcherMutex; // guards the watcher
    std::unique_ptr<Session> watcher;
};

// An open result set. Rows from the pool own the lease on their connection; rows within a
// transaction borrow its connection by reference, so they must be gone before the transaction
// ends.
struct Rows::Cursor {
    Cursor(PoolState::Lease leased, Session& reader, RunningStatement running)
        : lease(std::move(leased))
        , session(reader)
        , statement(std::move(running))
    {
    }

    PoolState::Lease lease; // empty when the rows belong to a transaction
    Session& session;
    RunningStatement statement; // destroyed before the connection is returned
};

// Prefers the connection returned last. A new one is opened outside the lock, so a slow open
// doesn't hold up other threads. Leases aren't limited in number; maxIdleConnections applies when
// they are returned.
Result<PoolState::Lease> PoolState::lease(Context const& context)
{
    TRY(context.check());
    std::unique_ptr<Session> session;
    {
        std::lock_guard lock(mutex);
        if (closed)
            return fail(databaseClosed());
        if (!idle.empty()) {
            session = std::move(idle.back());
            idle.pop_back();
        }
    }
    if (session)
        session->setContext(context);
    else
        session = TRY(connect(context));
    return Lease(session.release(), ReturnToPool { shared_from_this() });
}

Result<std::unique_ptr<Session>> PoolState::connect(Context const& context) const
{
    auto session = std::make_unique<Session>(closed, busyTimeout);
    session->setContext(context);
    TRY(within("open", session->openFile(path)));
    TRY(within("ping", session->applySettings()));
    return session;
}

void PoolState::ReturnToPool::operator()(Session* returned) const
{
    std::unique_ptr<Session> session(returned); // if not kept, it is closed after the lock is released
    // An idle connection must not keep the context of its last user, which may have ended.
    session->setContext(Context::background());
    std::lock_guard lock(pool->mutex);
    if (!pool->closed && session->isReusable() && pool->idle.size() < maxIdleConnections)
        pool->idle.push_back(std::move(session));
}

// Waits for the turn to write. A thread that already has it would wait for itself, so it gets an
// error instead. If the context ends during the wait, the next round's check() returns the reason;
// a closed pool ends the loop and is reported after it.
Result<> PoolState::beginWriting(Context const& context)
{
    auto const canWrite = [&] { return closed || writer == std::thread::id(); };
    std::unique_lock lock(mutex);
    if (writer == std::this_thread::get_id())
        return fail("a transaction can't begin within another one");
    while (!canWrite()) {
        TRY(context.check());
        if (auto const deadline = context.deadline())
            writerFinished.wait_until(lock, context.stopToken(), *deadline, canWrite);
        else
            writerFinished.wait(lock, context.stopToken(), canWrite);
    }
    if (closed)
        return fail(databaseClosed());
    writer = std::this_thread::get_id();
    return {};
}

void PoolState::endWriting()
{
    std::lock_guard lock(mutex);
    writer = {};
    writerFinished.notify_one();
}

Result<std::unique_ptr<Pool>> Pool::open(std::string const& path, Duration busyTimeout)
{
    // Memory statistics are unused, and make SQLite's threads contend for a lock.
    [[maybe_unused]] static int const once = sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0);

    auto state = std::make_shared<PoolState>(path, busyTimeout);
    // Connecting right away makes a failure show up here and not at the first query. No lock is
    // needed, as nobody else has the state yet.
    state->idle.push_back(TRY(state->connect(Context::background())));
    return std::unique_ptr<Pool>(new Pool(std::move(state)));
}

Result<Rows> Pool::readWith(Context const& context, std::string_view sql, std::span<Argument const> arguments)
{
    auto session = TRY(state_->lease(context));
    // The arguments are copied because the rows are read after this call returns, when the
    // caller's values may be gone.
    auto statement = TRY(session->start(sql, arguments, Arguments::Copied));
    // A writing statement would bypass the turn that write() waits for.
    if (!sqlite3_stmt_readonly(statement->handle.get()))
        return fail("not a statement for reading: {}", sql);
    // Taken before the lease is moved away; the session itself stays at its address.
    auto& reader = *session;
    return Rows(std::make_unique<Rows::Cursor>(std::move(session), reader, std::move(statement)));
}

Result<> Pool::view(Context const& context, Work const& work)
{
    auto const session = TRY(state_->lease(context));
    return session->view(work);
}

Result<> Pool::write(Context const& context, Work const& work)
{
    // The turn comes first and, as destruction runs backwards, ends last: the connection is
    // released before the next writer starts. atEnd also gives up the turn when lease() fails.
    TRY(state_->beginWriting(context));
    struct EndWriting {
        PoolState& state;
        ~EndWriting() { state.endWriting(); }
    } const atEnd { *state_ };

    auto const session = TRY(state_->lease(context));
    // IMMEDIATE takes SQLite's write lock at the start, not at the first change after some
    // reading.
    return session->transact("BEGIN IMMEDIATE", work);
}

Result<std::int64_t> Pool::version(Context const& context)
{
    // Held to the end, since callers share one watcher. It is kept between calls because
    // data_version values are comparable only when they come from the same connection.
    std::lock_guard lock(state_->watcherMutex);
    if (state_->closed)
        return fail(databaseClosed());
    // data_version ignores a connection's own changes, so use one that never writes.
    auto& watcher = state_->watcher;
    if (!watcher)
        watcher = TRY(state_->connect(context));
    watcher->setContext(context);
    auto const statement = TRY(watcher->start("PRAGMA data_version", {}, Arguments::Borrowed));
    TRY(watcher->step(*statement));
    return sqlite3_column_int64(statement->handle.get(), 0);
}

void Pool::close()
{
    {
        std::vector<std::unique_ptr<Session>> unused;
        std::lock_guard lock(state_->mutex);
        state_->closed = true;
        state_->writerFinished.notify_all();
        unused.swap(state_->idle); // closed after the lock is released
    }
    // The flag is set by now, so a version() that gets this mutex later fails instead of opening a
    // new watcher. Leased connections aren't touched here: they are closed when they come back.
    std::lock_guard lock(state_->watcherMutex);
    state_->watcher.reset();
}

// ---- Rows

Rows::Rows(std::unique_ptr<Cursor> cursor)
    : cursor_(std::move(cursor))
{
}

// Defined here because moving or destroying the cursor needs the complete Cursor type.
Rows::Rows(Rows&&) noexcept = default;
Rows& Rows::operator=(Rows&&) noexcept = default;
Rows::~Rows() = default;

Result<bool> Rows::next()
{
    if (!cursor_)
        return false;
    auto const hasRow = cursor_->session.step(*cursor_->statement);
    // At the end or on an error the cursor is dropped at once, which frees a leased connection
    // early. Later calls return false, even after an error.
    if (!hasRow || !*hasRow)
        cursor_.reset();
    return hasRow;
}

// SQLite reads every column of a null statement as NULL.
sqlite3_stmt* Rows::row() const
{
    return cursor_ ? cursor_->statement->handle.get() : nullptr;
}

bool Rows::isNull(int column) const
{
    return sqlite3_column_type(row(), column) == SQLITE_NULL;
}

std::int64_t Rows::integer(int column) const
{
    return sqlite3_column_int64(row(), column);
}

double Rows::real(int column) const
{
    return sqlite3_column_double(row(), column);
}

// The view lasts at most until next() is called. NULL gives an empty view, just like an empty
// text; isNull() tells them apart.
std::string_view Rows::text(int column) const
{
    auto const* const text = sqlite3_column_text(row(), column); // call this first: a conversion changes the size
    return viewOf(text, sqlite3_column_bytes(row(), column));
}

std::string_view Rows::blob(int column) const
{
    auto const* const bytes = sqlite3_column_blob(row(), column);
    return viewOf(bytes, sqlite3_column_bytes(row(), column));
}

// ---- The connection of a transaction

Result<Rows> Connection::queryWith(std::string_view sql, std::span<Argument const> arguments)
{
    auto statement = TRY(session_.start(sql, arguments, Arguments::Copied));
    // The lease is empty, so destroying these rows leaves the transaction's connection alone.
    return Rows(std::make_unique<Rows::Cursor>(PoolState::Lease(), session_, std::move(statement)));
}

Result<std::int64_t> Connection::runWith(std::string_view sql, std::span<Argument const> arguments)
{
    return session_.run(sql, arguments);
}

Result<> Connection::script(std::string const& statements)
{
    return session_.script(statements);
}

std::int64_t Connection::lastInsertedId() const
{
    return session_.lastInsertedId();
}

} // namespace zelvik::sqlite
