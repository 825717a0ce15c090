#include "wiki/sync_mark.h"

namespace zelvik::wiki {

namespace {

Result<SyncMark> readStored(Context const& context, DB& cache, SyncMark const& unknown)
{
    auto row = TRY(cache.read(context, "SELECT last_cursor FROM sync_state WHERE resource = 'docs'"));
    if (!TRY(row.next()))
        return unknown;
    return json::decode<SyncMark>(row.text(0)).value_or(unknown); // NULL in an older cache
}

SyncMark newMark(cloud::CloudAccount const& account)
{
    return { .api_base = account.base, .tenant_id = account.tenant, .user_id = account.user };
}

} // namespace

Result<bool> isOtherOrganisation(Context const& context, DB& cache, cloud::CloudAccount const& account)
{
    auto const stored = TRY(readStored(context, cache, newMark(account)));
    return stored.api_base != account.base || stored.tenant_id != account.tenant;
}

Result<SyncMark> readSyncMark(Context const& context, DB& cache, cloud::CloudAccount const& account)
{
    auto const unknown = newMark(account);
    auto const stored = TRY(readStored(context, cache, unknown));
    bool const isSameAccount
        = stored.api_base == account.base && stored.tenant_id == account.tenant && stored.user_id == account.user;
    return isSameAccount ? stored : unknown;
}

Result<> storeSyncMark(sqlite::Connection& cache, SyncMark const& mark, std::string_view completedAt)
{
    TRY(cache.run("INSERT INTO sync_state (resource, last_synced_at, last_cursor) VALUES ('docs', ?, ?) "
                  "ON CONFLICT (resource) DO UPDATE SET last_cursor = excluded.last_cursor, "
                  "last_synced_at = iif(excluded.last_synced_at = '', last_synced_at, excluded.last_synced_at) "
                  "WHERE last_cursor IS NOT excluded.last_cursor",
        completedAt, json::encode(mark)));
    return {};
}

} // namespace zelvik::wiki
