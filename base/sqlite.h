// A pool of SQLite connections. All use write-ahead logging, so that readers and the single writer never block each
// other, enforce foreign keys, and wait for the write lock instead of failing.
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

// A bound parameter. Strings and blobs only need to live until the call returns.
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

// A query result. Rows from Pool::read() hold a connection until the last row is read or this object is destroyed.
class Rows {
public:
    Rows(Rows&&) noexcept;
    Rows& operator=(Rows&&) noexcept;
    ~Rows();

    Result<bool> next(); // false after the last row

    // Columns are numbered from 0. NULL reads as 0 or the empty string. Views are valid until the next call of next().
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

// The connection passed to a transaction's function. Neither it nor its rows may outlive that function. Prepared
// statements are cached.
class Connection {
public:
    template <class... Arguments>
    Result<Rows> query(std::string_view sql, Arguments const&... arguments)
    {
        return queryWith(sql, argumentList(arguments...));
    }

    // For a statement that returns no rows. Returns the number of rows that an INSERT, UPDATE or DELETE changed
    // directly.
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

// Thread-safe. SQLite errors have Cause::Database and the result code; after close() every call fails with
// Cause::Closed. When a context ends, its running query or its wait for the write lock is interrupted.
class Pool {
public:
    // Opens or creates the file and tests one connection. The error names the failed step: "open: …" or "ping: …". The
    // timeout is how long a writer waits for a writer in another process.
    static Result<std::unique_ptr<Pool>> open(std::string const& path, Duration busyTimeout = std::chrono::seconds(10));
    ~Pool() { close(); }

    // For read-only statements. Every call gets its own connection, so calls can be nested.
    template <class... Arguments>
    Result<Rows> read(Context const& context, std::string_view sql, Arguments const&... arguments)
    {
        return readWith(context, sql, argumentList(arguments...));
    }
    Result<Rows> readWith(Context const&, std::string_view sql, std::span<Argument const>);

    using Work = std::function<Result<>(Connection&)>;

    // Runs the function on a read-only snapshot of the database.
    Result<> view(Context const&, Work const&);

    // Runs the function in a transaction that takes the write lock at its start. It is rolled back if the function
    // fails or throws, the context has ended, or the commit fails. The function must use the connection it is given:
    // the pool does not see uncommitted changes.
    Result<> write(Context const&, Work const&);

    // A number that changes with every commit by any process. Data read after this call is current for as long as the
    // number stays the same.
    Result<std::int64_t> version(Context const&);

    // Interrupts running statements and closes the pool. A connection in use is closed when it is returned.
    void close();

private:
    explicit Pool(std::shared_ptr<PoolState> state)
        : state_(std::move(state))
    {
    }
    std::shared_ptr<PoolState> state_;
};

} // namespace zelvik::sqlite
