// Syncs the tenant's documents, spaces and cloud settings into the cache.
#pragma once

#include "base/clock.h"
#include "base/log.h"
#include "cloud/account_loop.h"
#include "cloud/cloud_client.h"
#include "core/cache_schema.h"
#include "wiki/document_writer.h"
#include "wiki/sync_mark.h"
#include "wiki/wiki_queries.h"

#include <optional>

namespace zelvik::sync {

// How many rows are up to date, or why the step failed.
struct WikiReport {
    Result<std::size_t> documents;
    Result<std::size_t> spaces;
};

struct WikiStatus {
    int running = 0;                // how many syncs
    std::optional<WikiReport> last; // since the last sign-in, whoever has started the sync
    std::string finishedAt;         // when it ended
};

struct SyncCallbacks {
    std::function<void()> onDocuments = [] {}; // after each successful document sync
    std::function<Result<>(std::string_view ruleset)> checkRuleset = [](std::string_view) { return Result<>(); };
    // In the periodic sync only: after the documents were synced successfully, before the other steps.
    std::function<void(Context const&)> flushPendingMessages = [](Context const&) {};
};

// Which documents are fetched. The cloud lists the newest first.
enum class Extent {
    Window,  // the 2,000 most recently updated ones
    Changes, // those updated since the last sync; once a day the whole window, which finds everything else
};

// Each step uses one snapshot of the account and writes nothing more once another sign-in was stored. Documents are
// stored page by page, and only rows that differ. What was deleted in the cloud stays in the cache. Rows are deleted
// only when another cloud's documents arrive under the same numbers. Thread-safe.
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

    // Runs all steps immediately, every five minutes, and after each sign-in. Returns when the context ends. Documents
    // are fetched as far as they have changed.
    void runSyncLoop(Context const&);
    void onSignedIn();

    // Syncs the documents and then the spaces. The callback runs in between, if the documents were synced successfully.
    WikiReport syncWiki(
        Context const&, Extent = Extent::Window, std::function<void()> const& onDocuments = [] {});
    WikiStatus status() const;
    Result<wiki::DocumentCounts> countDocuments(Context const&) const;

    // These return the number of rows that are up to date now.
    Result<std::size_t> SyncDocuments(Context const&, Extent = Extent::Window);
    Result<std::size_t> SyncSpaces(Context const&);

    // These return the stored version, or 0 if there was nothing to store.
    Result<std::int64_t> SyncSystemPrompt(Context const&);
    Result<std::int64_t> SyncPermissionRuleset(Context const&);
    Result<std::int64_t> SyncCLITools(Context const&);

private:
    struct Setting;

    void syncAll(Context const&);
    Result<> syncChanges(Context const&, cloud::CloudAccount const&, wiki::SyncMark&);
    Result<bool> hasJoinedSpace(
        Context const&, cloud::CloudAccount const&, wiki::SyncMark const& last, wiki::SyncMark const& current) const;
    Result<> syncWindowPage(Context const&, cloud::CloudAccount const&, wiki::SyncMark&);
    Result<> storeDocuments(Context const&, cloud::CloudAccount const&, std::vector<wiki::remoteDoc>, wiki::SyncMark&,
        std::string_view requestedAt);
    Result<std::int64_t> syncSetting(Context const&, Setting const&);
    Result<> writeFor(cloud::CloudAccount const&, Context const&, std::function<Result<>(sqlite::Connection&)> const&);
    bool isSignedIn(cloud::CloudAccount const&) const;
    std::string now() const;

    ConfigStore const& config_;
    DB& cache_;
    Log& log_;
    SyncCallbacks const callbacks_;
    Clock& clock_;
    cloud::AccountLoop loop_;

    mutable std::mutex mutex_; // guards status_
    WikiStatus status_;
};

} // namespace zelvik::sync
