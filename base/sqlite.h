// SQLite as a pool of connections that all have the same settings.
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

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

struct sqlite3;
struct sqlite3_stmt;

namespace zelvik::sqlite {

struct Blob {
    std::string_view bytes;
};

// What a ? can stand for. Texts and blobs must live until the statement has run or its rows are read.
using Argument = std::variant<std::nullptr_t, std::int64_t, double, std::string_view, Blob>;

template <class T> Argument argument(T const& value)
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

class Connection;

// Rows as they are read. While they live they hold their connection.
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
    friend class Connection;
    friend class Pool;
    Rows() = default;
    Connection* connection_ = nullptr;
    sqlite3_stmt* statement_ = nullptr;
    std::shared_ptr<void> lease_; // set when the rows came from the pool
};

// One connection in the hands of one thread. Statements are prepared once and kept.
class Connection {
public:
    Connection(Connection const&) = delete;
    ~Connection();

    template <class... Arguments> Result<Rows> query(std::string_view sql, Arguments const&... arguments)
    {
        return queryWith(sql, { argument(arguments)... });
    }

    // For statements without rows. Gives the number of rows changed.
    template <class... Arguments> Result<std::int64_t> run(std::string_view sql, Arguments const&... arguments)
    {
        return runWith(sql, { argument(arguments)... });
    }

    Result<Rows> queryWith(std::string_view sql, std::vector<Argument> const&);
    Result<std::int64_t> runWith(std::string_view sql, std::vector<Argument> const&);
    Result<> script(std::string const& statements); // several, without arguments
    std::int64_t lastInsertedId() const;

private:
    friend class Pool;
    friend class Rows;
    struct State;
    explicit Connection(std::unique_ptr<State>);
    std::unique_ptr<State> state_;
};

struct Settings {
    std::string setup; // run on every new connection, for example "PRAGMA foreign_keys=ON"
    Duration busyTimeout = std::chrono::seconds(10); // how long a writer waits for another one
};

// Safe from every thread. Errors carry Cause::Database with SQLite's result code; after close() everything answers
// Cause::Closed.
class Pool {
public:
    // Opens the file, creating it when missing, and makes one connection to see that it can.
    static Result<std::unique_ptr<Pool>> open(std::string const& path, Settings settings);
    ~Pool();

    template <class... Arguments>
    Result<Rows> read(Context const& context, std::string_view sql, Arguments const&... arguments)
    {
        return readWith(context, sql, { argument(arguments)... });
    }

    Result<Rows> readWith(Context const&, std::string_view sql, std::vector<Argument> const&);

    // Runs the function in one transaction that has the write lock from its beginning. A failure of the function, of a
    // statement or of the commit leaves nothing behind. The function must not call back into the pool.
    Result<> write(Context const&, std::function<Result<>(Connection&)> const&);

    // Ends the pool: queries that run are interrupted, and it returns when every connection is closed.
    void close();

private:
    struct State;
    explicit Pool(std::shared_ptr<State>);
    std::shared_ptr<State> state_;
};

} // namespace zelvik::sqlite
