/*
 * Keeps a mark in the cache that says whose documents it holds and from which address they came.
 * The functions compare it with the current account. Without a readable mark, the account's own
 * values stand in, so a new cache counts neither as another organisation's nor as one from another
 * address.
 */
#include "wiki/sync_mark.h"

namespace zelvik::wiki {

namespace {

constexpr auto select = "SELECT last_cursor FROM sync_state WHERE resource = 'docs'";

Result<SyncMark> readStored(Result<sqlite::Rows> selected, SyncMark const& unknown)
{
    auto row = TRY(std::move(selected));
    if (!TRY(row.next()))
        return unknown;
    // In an older cache the text is NULL, or doesn't name the cloud.
    auto mark = json::decode<SyncMark>(row.text(0)).value_or(unknown);
    // Falls back to the address of the mark's account, and to the current one if that is missing
    // too.
    if (mark.storedFrom.empty())
        mark.storedFrom = mark.api_base.empty() ? unknown.storedFrom : mark.api_base;
    return mark;
}

SyncMark newMark(cloud::CloudAccount const& account)
{
    return {
        .api_base = account.base, .tenant_id = account.tenant, .user_id = account.user, .storedFrom = account.base
    };
}

} // namespace

Result<bool> isOtherOrganisation(Context const& context, DB& cache, cloud::CloudAccount const& account)
{
    auto const stored = TRY(readStored(cache.read(context, select), newMark(account)));
    return stored.tenant_id != account.tenant;
}

Result<SyncMark> readSyncMark(Context const& context, DB& cache, cloud::CloudAccount const& account)
{
    auto mark = newMark(account);
    auto stored = TRY(readStored(cache.read(context, select), mark));
    if (cloud::AccountOwner { stored.api_base, stored.tenant_id, stored.user_id } == account.owner())
        return stored;
    // Another address, tenant or user starts with a new mark. These two fields describe the rows
    // that are still in the cache, so they are carried over.
    mark.storedFrom = std::move(stored.storedFrom);
    mark.storedSince = std::move(stored.storedSince);
    return mark;
}

Result<bool> isNewAddress(sqlite::Connection& cache, cloud::CloudAccount const& account)
{
    return TRY(readStored(cache.query(select), newMark(account))).storedFrom != account.base;
}

Result<> storeSyncMark(sqlite::Connection& cache, SyncMark const& mark, std::string_view completedAt)
{
    // An unchanged mark leaves the row as it is, including its time. IS NOT also counts a NULL
    // cursor as different, which <> wouldn't. An empty completedAt keeps the earlier time.
    TRY(cache.run("INSERT INTO sync_state (resource, last_synced_at, last_cursor) VALUES ('docs', ?, ?) "
                  "ON CONFLICT (resource) DO UPDATE SET last_cursor = excluded.last_cursor, "
                  "last_synced_at = iif(excluded.last_synced_at = '', last_synced_at, excluded.last_synced_at) "
                  "WHERE last_cursor IS NOT excluded.last_cursor",
        completedAt, json::encode(mark)));
    return {};
}

} // namespace zelvik::wiki
