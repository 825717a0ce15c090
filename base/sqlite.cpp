#include "base/sqlite.h"

#include "base/sqlite_session.h"

#include <condition_variable>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

namespace zelvik::sqlite {

namespace {

constexpr std::size_t keptConnections = 4; // more are opened while they are needed

std::string_view viewOf(void const* bytes, int size)
{
    return { static_cast<char const*>(bytes), static_cast<std::size_t>(size) };
}

}

// What a pool shares with everyone who still reads its rows.
struct PoolState : std::enable_shared_from_this<PoolState> {
    PoolState(std::string file, Duration timeout)
        : path(std::move(file))
        , busyTimeout(timeout)
    {
    }

    // A connection in somebody's hands.
    struct GiveBack {
        std::shared_ptr<PoolState> pool;
        void operator()(Session*) const;
    };
    using Lease = std::unique_ptr<Session, GiveBack>;

    Result<Lease> lease(Context const&);
    Result<std::unique_ptr<Session>> connect(Context const&) const;

    Result<> beginWriting(Context const&);
    void shutdownWrite();

    std::string const path;
    Duration const busyTimeout;
    std::atomic<bool> closed = false;

    std::mutex mutex; // guards what follows
    std::vector<std::unique_ptr<Session>> idle;
    std::thread::id writer; // one at a time, so that SQLite only has to wait for other processes
    std::condition_variable_any writerLeft;

    std::mutex watching; // guards the watcher
    std::unique_ptr<Session> watcher;
};

struct Rows::Cursor {
    Cursor(PoolState::Lease lent, Session& reader, RunningStatement running)
        : lease(std::move(lent))
        , session(reader)
        , statement(std::move(running))
    {
    }

    PoolState::Lease lease; // empty when the rows belong to a transaction
    Session& session;
    RunningStatement statement; // ends before the connection is given back
};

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
        session->serve(context);
    else
        session = TRY(connect(context));
    return Lease(session.release(), GiveBack { shared_from_this() });
}

Result<std::unique_ptr<Session>> PoolState::connect(Context const& context) const
{
    auto session = std::make_unique<Session>(closed, busyTimeout);
    session->serve(context);
    TRY(within("open", session->openFile(path)));
    TRY(within("ping", session->applySettings()));
    return session;
}

void PoolState::GiveBack::operator()(Session* returned) const
{
    std::unique_ptr<Session> session(returned); // unless it is kept, it is closed once the lock is free
    session->serve(Context::background());
    std::lock_guard lock(pool->mutex);
    if (!pool->closed && session->isFit() && pool->idle.size() < keptConnections)
        pool->idle.push_back(std::move(session));
}

Result<> PoolState::beginWriting(Context const& context)
{
    auto const mayGoOn = [&] { return closed || writer == std::thread::id(); };
    std::unique_lock lock(mutex);
    if (writer == std::this_thread::get_id())
        return fail("a transaction can't begin within another one");
    while (!mayGoOn()) {
        TRY(context.check());
        if (auto const deadline = context.deadline())
            writerLeft.wait_until(lock, context.stopToken(), *deadline, mayGoOn);
        else
            writerLeft.wait(lock, context.stopToken(), mayGoOn);
    }
    if (closed)
        return fail(databaseClosed());
    writer = std::this_thread::get_id();
    return {};
}

void PoolState::shutdownWrite()
{
    std::lock_guard lock(mutex);
    writer = {};
    writerLeft.notify_one();
}

Result<std::unique_ptr<Pool>> Pool::open(std::string const& path, Duration busyTimeout)
{
    // Without its count of allocated bytes, which nobody asks for, SQLite's threads don't wait for each other.
    [[maybe_unused]] static int const once = sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0);

    auto state = std::make_shared<PoolState>(path, busyTimeout);
    state->idle.push_back(TRY(state->connect(Context::background())));
    return std::unique_ptr<Pool>(new Pool(std::move(state)));
}

Result<Rows> Pool::readWith(Context const& context, std::string_view sql, std::span<Argument const> arguments)
{
    auto session = TRY(state_->lease(context));
    auto statement = TRY(session->start(sql, arguments, Arguments::Copied));
    if (!sqlite3_stmt_readonly(statement->handle.get()))
        return fail("not a statement for reading: {}", sql);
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
    TRY(state_->beginWriting(context));
    struct EndWriting {
        PoolState& state;
        ~EndWriting() { state.shutdownWrite(); }
    } const atEnd { *state_ };

    auto const session = TRY(state_->lease(context));
    return session->transact("BEGIN IMMEDIATE", work);
}

Result<std::int64_t> Pool::version(Context const& context)
{
    std::lock_guard lock(state_->watching);
    if (state_->closed)
        return fail(databaseClosed());
    // A connection only counts the changes of others. One that never writes counts them all.
    auto& watcher = state_->watcher;
    if (!watcher)
        watcher = TRY(state_->connect(context));
    watcher->serve(context);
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
        state_->writerLeft.notify_all();
        unused.swap(state_->idle); // closed once the lock is free
    }
    std::lock_guard lock(state_->watching);
    state_->watcher.reset();
}

// ---- Rows

Rows::Rows(std::unique_ptr<Cursor> cursor)
    : cursor_(std::move(cursor))
{
}

Rows::Rows(Rows&&) noexcept = default;
Rows& Rows::operator=(Rows&&) noexcept = default;
Rows::~Rows() = default;

Result<bool> Rows::next()
{
    if (!cursor_)
        return false;
    auto const another = cursor_->session.step(*cursor_->statement);
    if (!another || !*another)
        cursor_.reset();
    return another;
}

// Without a row, SQLite reads every column of a null statement as NULL.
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

std::string_view Rows::text(int column) const
{
    auto const* const text = sqlite3_column_text(row(), column); // first: it may convert, which changes the size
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
