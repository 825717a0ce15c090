// One connection to an SQLite file, as the pool keeps it. Only the pool's own sources include this.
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

// A statement in use. Afterwards it holds no lock and none of its arguments, and waits for the next time.
struct EndRun {
    void operator()(Statement* statement) const
    {
        sqlite3_reset(statement->handle.get());
        sqlite3_clear_bindings(statement->handle.get());
        statement->running = false;
    }
};
using RunningStatement = std::unique_ptr<Statement, EndRun>;

enum class Arguments { Copied, Borrowed }; // borrowed ones must live until the statement has run

// Serves one thread at a time.
class Session {
public:
    // Once the flag is set, everything fails with Cause::Closed.
    Session(std::atomic<bool> const& closed, Duration busyTimeout);
    Session(Session const&) = delete;
    ~Session();

    Result<> openFile(std::string const& path);
    Result<> applySettings();

    // Whose end stops what runs from now on.
    void serve(Context const& context) { context_ = context; }

    // False when a transaction could not even be rolled back: the connection is of no use any more.
    bool isFit() const { return sqlite3_get_autocommit(handle_); }

    Result<RunningStatement> start(std::string_view sql, std::span<Argument const>, Arguments);
    Result<bool> step(Statement&); // true when it has a row to show
    Result<std::int64_t> run(std::string_view sql, std::span<Argument const>);
    Result<> script(std::string const& statements);
    std::int64_t lastInsertedId() const { return sqlite3_last_insert_rowid(handle_); }

    // Runs the function between the given BEGIN and a COMMIT; every other way out is a rollback.
    Result<> transact(std::string_view begin, Pool::Work const&);
    Result<> view(Pool::Work const&); // the same, but nothing can be changed

private:
    Result<Statement*> prepare(std::string_view sql);
    void endTransaction();

    bool mustStop() const { return closed_ || context_.ended(); }
    Error failure(int code) const;
    static int lookWhetherToStop(void* session);
    static int waitForLock(void* session, int attempt);

    std::atomic<bool> const& closed_;
    Duration const busyTimeout_;
    SteadyTime waitingSince_; // for the lock
    Context context_ = Context::background();
    sqlite3* handle_ = nullptr;
    std::list<Statement> statements_; // the one used last comes first
    enum { NoTransaction, Working, Ending } transaction_ = NoTransaction;
};

Error databaseClosed();

} // namespace zelvik::sqlite
