// One pooled SQLite connection. Only the pool's own sources include this header.
#pragma once

#include "base/sqlite.h"

#include <atomic>
#include <list>
#include <sqlite3.h>

namespace zelvik::sqlite {

struct Statement {
    struct Finalize {
        void operator()(sqlite3_stmt* handle) const { sqlite3_finalize(handle); }
    };

    std::string sql;
    std::unique_ptr<sqlite3_stmt, Finalize> handle;
    bool running = false;
};

// Resets a statement after use, which releases its locks and arguments, so that it can be reused.
struct ResetStatement {
    void operator()(Statement* statement) const
    {
        sqlite3_reset(statement->handle.get());
        sqlite3_clear_bindings(statement->handle.get());
        statement->running = false;
    }
};
using RunningStatement = std::unique_ptr<Statement, ResetStatement>;

enum class Arguments { Copied, Borrowed }; // borrowed ones must live until the statement has run

// Used by one thread at a time.
class Session {
public:
    // Once the flag is set, everything fails with Cause::Closed.
    Session(std::atomic<bool> const& closed, Duration busyTimeout);
    Session(Session const&) = delete;
    ~Session();

    Result<> openFile(std::string const& path);
    Result<> applySettings();

    // When this context ends, the running statement is interrupted.
    void setContext(Context const& context) { context_ = context; }

    // False when a rollback has failed and the connection is stuck in a transaction.
    bool isReusable() const { return sqlite3_get_autocommit(handle_); }

    Result<RunningStatement> start(std::string_view sql, std::span<Argument const>, Arguments);
    Result<bool> step(Statement&); // true when there is a row
    Result<std::int64_t> run(std::string_view sql, std::span<Argument const>);
    Result<> script(std::string const& statements);
    std::int64_t lastInsertedId() const { return sqlite3_last_insert_rowid(handle_); }

    // Runs the function between the given BEGIN and a COMMIT. Rolls back on an error or exception.
    Result<> transact(std::string_view begin, Pool::Work const&);
    Result<> view(Pool::Work const&); // the same, read-only

private:
    Result<Statement*> prepare(std::string_view sql);
    void endTransaction();

    bool mustStop() const { return closed_ || context_.ended(); }
    Error failure(int code) const;
    static int onProgress(void* session);
    static int onBusy(void* session, int attempt);

    std::atomic<bool> const& closed_;
    Duration const busyTimeout_;
    SteadyTime waitingSince_; // for the lock
    Context context_ = Context::background();
    sqlite3* handle_ = nullptr;
    std::list<Statement> statements_; // most recently used first
    enum { NoTransaction, Working, Ending } transaction_ = NoTransaction;
};

Error databaseClosed();

} // namespace zelvik::sqlite
