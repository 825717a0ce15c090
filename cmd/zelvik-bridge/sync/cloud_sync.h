// Brings the tenant's documents, spaces and cloud settings into the cache, from where everything else reads them.
#pragma once

#include "base/clock.h"
#include "base/log.h"
#include "core/cache_schema.h"
#include "core/config_file.h"

namespace zelvik::sync {

// What others have to do with a sync. Each may be missing.
struct SyncCallbacks {
    std::function<void()> onDocuments; // after each pull of documents that succeeded
    // Fails for a permission ruleset that can't be used. Without it none is fetched: nobody could tell a sound one.
    std::function<Result<>(std::string_view body)> checkRuleset;
    // In the periodic sync only: after the documents were synced successfully, before the other steps.
    std::function<void(Context const&)> flushPendingMessages;
};

// Each step takes the account as it is at its beginning, and either writes all that it pulled or nothing. Nothing is
// ever deleted: what is gone from the cloud stays as it was seen last. Safe from several threads at once.
class CloudSync {
public:
    CloudSync(ConfigStore const& config, DB& cache, Log& log, SyncCallbacks callbacks, Clock& clock = systemClock())
        : config_(config)
        , cache_(cache)
        , log_(log)
        , callbacks_(std::move(callbacks))
        , clock_(clock)
    {
    }

    // Everything, at once and every five minutes, while signed in. Returns when the context ends.
    void runSyncLoop(Context const&);

    // The number of rows written. Documents are the newest two thousand.
    Result<std::size_t> SyncDocuments(Context const&);
    Result<std::size_t> SyncSpaces(Context const&);

    // The version stored, or 0 when there was nothing to store.
    Result<std::int64_t> SyncSystemPrompt(Context const&);
    Result<std::int64_t> SyncPermissionRuleset(Context const&);
    Result<std::int64_t> SyncCLITools(Context const&);

private:
    struct Setting;

    void syncAll(Context const&);
    Result<std::int64_t> syncSetting(Context const&, Setting const&);
    std::string now() const;

    ConfigStore const& config_;
    DB& cache_;
    Log& log_;
    SyncCallbacks const callbacks_;
    Clock& clock_;
};

} // namespace zelvik::sync
