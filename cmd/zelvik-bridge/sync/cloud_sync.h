// Syncs the tenant's documents, spaces and cloud settings into the cache.
#pragma once

#include "base/clock.h"
#include "base/log.h"
#include "core/cache_schema.h"
#include "core/config_file.h"

namespace zelvik::sync {

struct SyncCallbacks {
    std::function<void()> onDocuments = [] {}; // after each successful document sync
    std::function<Result<>(std::string_view ruleset)> checkRuleset = [](std::string_view) { return Result<>(); };
    // In the periodic sync only: after the documents were synced successfully, before the other steps.
    std::function<void(Context const&)> flushPendingMessages = [](Context const&) {};
};

// Each step uses one snapshot of the account and writes in one transaction. Rows are never deleted: what was deleted in
// the cloud stays in the cache. Thread-safe.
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

    // Runs all steps immediately and then every five minutes, while signed in. Returns when the context ends.
    void runSyncLoop(Context const&);

    // These return the number of rows written. Only the 2,000 most recently updated documents are synced.
    Result<std::size_t> SyncDocuments(Context const&);
    Result<std::size_t> SyncSpaces(Context const&);

    // These return the stored version, or 0 if there was nothing to store.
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
