#include "wiki/sync_mark.h"

namespace zelvik::wiki {

Result<SyncMark> readSyncMark(Context const& context, DB& cache, cloud::CloudAccount const& account)
{
    SyncMark const unknown { .api_base = account.base, .tenant_id = account.tenant, .user_id = account.user };
    auto row = TRY(cache.read(context, "SELECT last_cursor FROM sync_state WHERE resource = 'docs'"));
    if (!TRY(row.next()))
        return unknown;
    auto const stored = json::decode<SyncMark>(row.text(0)).value_or(unknown); // NULL in an older cache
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
