// SQLite as a pool of connections that all have the same settings: a write-ahead log, so that readers and the one
// writer never hold each other up; foreign keys enforced; a wait, not a refusal, while somebody else writes.
//
//     auto rows = TRY(db.read(context, "SELECT id, title FROM docs WHERE tenant_id = ?", tenant));
//     while (TRY(rows.next()))
//         use(rows.integer(0), rows.text(1));
//
//     TRY(db.write(context, [&](sqlite::Connection& connection) -> Result<> {
//         TRY(connection.run("DELETE FROM spaces WHERE tenant_id = ?", tenant));
//         return {};
//     }));
#pragma once

#include "base/context.h"

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <variant>

struct sqlite3_stmt;

namespace zelvik::sqlite {

class Session; // an open connection
struct PoolState;

struct Blob {
    std::string_view bytes;
};

// What a ? can stand for. Texts and blobs need to live no longer than the call they are given to.
using Argument = std::variant<std::nullptr_t, std::int64_t, double, std::string_view, Blob>;

template <class T>
Argument argument(T const& value)
{
    if constexpr (std::is_integral_v<T> || std::is_enum_v<T>)
        return static_cast<std::int64_t>(value);
    else if constexpr (requires { value.has_value(); })
        return value ? argument(*value) : Argument(nullptr);
    else if constexpr (std::is_convertible_v<T, std::string_view>)
        return std::string_view(value);
    else
        return value;
}

template <class... Arguments>
std::array<Argument, sizeof...(Arguments)> argumentList(Arguments const&... arguments)
{
    return { argument(arguments)... };
}

// Rows as they are read. Those of a pool hold a connection until the last row is read or this object goes.
class Rows {
public:
    Rows(Rows&&) noexcept;
    Rows& operator=(Rows&&) noexcept;
    ~Rows();

    Result<bool> next(); // false after the last row

    // Columns count from 0. An SQL NULL reads as 0 or the empty text. Views last until the next call of next().
    bool isNull(int column) const;
    std::int64_t integer(int column) const;
    double real(int column) const;
    std::string_view text(int column) const;
    std::string_view blob(int column) const;

private:
    friend class Pool;
    friend class Connection;
    struct Cursor;
    explicit Rows(std::unique_ptr<Cursor>);
    sqlite3_stmt* row() const;
    std::unique_ptr<Cursor> cursor_; // empty after the last row
};

// The connection of a transaction, for the function that runs in it; nothing of it may outlive that function.
// Statements are prepared once and kept.
class Connection {
public:
    template <class... Arguments>
    Result<Rows> query(std::string_view sql, Arguments const&... arguments)
    {
        return queryWith(sql, argumentList(arguments...));
    }

    // For a statement without rows. Gives the number of rows that an INSERT, UPDATE or DELETE has changed itself.
    template <class... Arguments>
    Result<std::int64_t> run(std::string_view sql, Arguments const&... arguments)
    {
        return runWith(sql, argumentList(arguments...));
    }

    Result<Rows> queryWith(std::string_view sql, std::span<Argument const>);
    Result<std::int64_t> runWith(std::string_view sql, std::span<Argument const>);
    Result<> script(std::string const& statements); // several, without arguments
    std::int64_t lastInsertedId() const;

private:
    friend class Session;
    explicit Connection(Session& session)
        : session_(session)
    {
    }
    Session& session_;
};

// Safe from every thread. A failure of SQLite carries Cause::Database and its result code; after close() everything
// answers Cause::Closed. The end of a context stops a running query and a wait for the write lock.
class Pool {
public:
    // Opens the file, creating it when missing, and makes one connection to see that it can. The error names the step
    // that failed: "open: …" or "ping: …". The time-out is how long a writer waits for one of another process.
    static Result<std::unique_ptr<Pool>> open(std::string const& path, Duration busyTimeout = std::chrono::seconds(10));
    ~Pool() { close(); }

    // For reading only. Every call has a connection of its own, also within a loop over other rows.
    template <class... Arguments>
    Result<Rows> read(Context const& context, std::string_view sql, Arguments const&... arguments)
    {
        return readWith(context, sql, argumentList(arguments...));
    }
    Result<Rows> readWith(Context const&, std::string_view sql, std::span<Argument const>);

    using Work = std::function<Result<>(Connection&)>;

    // Runs the function on one unchanging state of the database; a statement that would change it fails.
    Result<> view(Context const&, Work const&);

    // Runs the function in one transaction that has the write lock from its beginning. When the function fails or
    // throws, when the context has ended by then, or when the commit fails, nothing of it stays. All its statements go
    // through the connection that it is given, since the pool shows the state before.
    Result<> write(Context const&, Work const&);

    // Another number after every change that is committed, by this process or any other. What is read after asking for
    // it holds for as long as the number stays.
    Result<std::int64_t> version(Context const&);

    // Ends the pool: what runs is stopped. A connection that somebody still holds is closed when it is given back.
    void close();

private:
    explicit Pool(std::shared_ptr<PoolState> state)
        : state_(std::move(state))
    {
    }
    std::shared_ptr<PoolState> state_;
};

} // namespace zelvik::sqlite
