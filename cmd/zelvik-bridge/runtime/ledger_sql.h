// Helpers for the ledger's own sources.
#pragma once

#include "runtime/ledger.h"

namespace zelvik::runtime {

template <class... Arguments>
Result<sqlite::Rows> readRows(DB& db, std::string_view sql, Arguments const&... arguments)
{
    return db.read(Context::background(), sql, arguments...);
}

// The rows, positioned on the first one. Fails with errLocalRuntimeNotFound when there is none.
inline Result<sqlite::Rows> firstRow(Result<sqlite::Rows> rows)
{
    if (rows && !TRY(rows->next()))
        return fail(errLocalRuntimeNotFound);
    return rows;
}

inline Result<bool> hasRow(Result<sqlite::Rows> rows)
{
    return TRY(std::move(rows)).next();
}

// For the result of Connection::run(): fails with errLocalRuntimeNotFound unless exactly one row changed.
inline Result<> oneRowChanged(Result<std::int64_t> changed)
{
    if (TRY(std::move(changed)) != 1)
        return fail(errLocalRuntimeNotFound);
    return {};
}

// Runs the function in a writing transaction and returns its result.
template <class Work>
auto transact(DB& db, Work const& work) -> std::invoke_result_t<Work, sqlite::Connection&>
{
    std::optional<std::invoke_result_t<Work, sqlite::Connection&>> result;
    TRY(db.write(Context::background(), [&](sqlite::Connection& connection) -> Result<> {
        if (!result.emplace(work(connection)))
            return fail(result->error());
        return {};
    }));
    return *std::move(result);
}

// One statement that must change exactly one row.
template <class... Arguments>
Result<> changeOneRow(DB& db, std::string_view sql, Arguments const&... arguments)
{
    return transact(
        db, [&](sqlite::Connection& connection) { return oneRowChanged(connection.run(sql, arguments...)); });
}

inline Result<bool> hasActiveTurn(sqlite::Connection& connection, std::string_view sessionId)
{
    return hasRow(connection.query(
        "SELECT 1 FROM ai_runtime_turns WHERE session_id = ? AND status IN ('running', 'recovering')", sessionId));
}

// The additional data that binds a sealed reference to its segment or turn.
inline std::string referenceBinding(std::string_view sessionId, std::string_view segmentOrRequestId)
{
    return std::string(sessionId) + '\0' + std::string(segmentOrRequestId);
}

inline std::string executionBinding(std::string_view sessionId, std::string_view requestId)
{
    return referenceBinding(sessionId, requestId) + '\0' + "execution";
}

} // namespace zelvik::runtime
