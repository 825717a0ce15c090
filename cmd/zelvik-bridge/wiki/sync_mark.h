// How far the documents have been synced, and how many the cloud has. It is kept in the cache, for all bridges.
#pragma once

#include "cloud/cloud_client.h"
#include "core/cache_schema.h"

namespace zelvik::wiki {

// Only the most recently updated documents are synced: these are the window.
inline constexpr std::int64_t syncWindow = 2000;

struct SyncMark {
    // Whose documents they are.
    std::string api_base;
    std::uint64_t tenant_id = 0;
    std::uint64_t user_id = 0;

    // The address that the documents come from: at first that of the previous sign-in.
    std::string storedFrom;
    // When the first ones came from there. Those that were cached earlier came from another address, and may be those
    // of another cloud. Empty if there has been only one.
    std::string storedSince;

    std::int64_t total = 0;   // how many documents the cloud has; 0 if it doesn't tell
    std::int64_t synced = 0;  // how many of the window are up to date
    std::int64_t missing = 0; // how many more the cloud has than this computer
    // The highest of these since the window was read. A total that goes up and down must not look like new documents
    // each time.
    std::optional<std::int64_t> mostMissing;

    // When the newest document at the last sync was changed. Only later changes are still to be fetched. This is a time
    // of the cloud's clock.
    std::string newestAt;
    bool settled = false; // a later sync has looked for documents that came with nearly the same time

    std::string windowStartedAt; // when the whole window was last read
    int nextPage = 1;            // of the window, if that was interrupted; 0 if it is complete

    bool operator==(SyncMark const&) const = default;
    static constexpr auto fields = json::fields(json::field("api_base", &SyncMark::api_base),
        json::field("tenant_id", &SyncMark::tenant_id), json::field("user_id", &SyncMark::user_id),
        json::field("stored_from", &SyncMark::storedFrom), json::field("stored_since", &SyncMark::storedSince),
        json::field("total", &SyncMark::total), json::field("missing", &SyncMark::missing),
        json::field("most_missing", &SyncMark::mostMissing), json::field("synced", &SyncMark::synced),
        json::field("newest_at", &SyncMark::newestAt), json::field("settled", &SyncMark::settled),
        json::field("window_started_at", &SyncMark::windowStartedAt), json::field("next_page", &SyncMark::nextPage));
};

// A new mark if this account's documents have not been synced last.
Result<SyncMark> readSyncMark(Context const&, DB& cache, cloud::CloudAccount const&);

// Whether the documents that were synced last are those of another organisation.
Result<bool> isOtherOrganisation(Context const&, DB& cache, cloud::CloudAccount const&);

// Whether no documents have come from this account's address yet. Within a transaction: another sync may just have
// brought them.
Result<bool> isNewAddress(sqlite::Connection&, cloud::CloudAccount const&);

// Writes nothing if it is unchanged. The time is stored as that of the last complete sync, unless it is empty.
Result<> storeSyncMark(sqlite::Connection&, SyncMark const&, std::string_view completedAt);

} // namespace zelvik::wiki
