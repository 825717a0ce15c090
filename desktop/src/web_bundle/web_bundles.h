// Updates the shell's pages: checks for a newer web-UI bundle, verifies and caches it, and selects the one to serve. A
// check only changes the cache; the served version changes when a pending one is applied, or at the next start.
#pragma once

#include "base/clock.h"
#include "base/tasks.h"
#include "common/shell_window.h"
#include "net/http_client.h"
#include "web_bundle/bundle_manifest.h"

#include <mutex>
#include <shared_mutex>

namespace zelvik {

// The status reported to the pages. `state` is "idle", "checking", "up_to_date", "updated", "incompatible" or
// "unavailable".
struct WebBundleStatus {
    std::string state = "idle";
    std::optional<std::string> version;
    std::optional<std::string> reason;
    std::optional<std::string> minimumShellVersion;

    static constexpr auto fields = json::fields(json::field("state", &WebBundleStatus::state),
        json::field("version", &WebBundleStatus::version), json::field("reason", &WebBundleStatus::reason),
        json::field("minimumShellVersion", &WebBundleStatus::minimumShellVersion));
};

class WebBundles {
public:
    // The cache is "web-cache" in the given folder. Join the tasks before destroying this object.
    WebBundles(Result<Path> app_local_data_dir, ShellWindow&, Tasks&, Log&, http::Fetch fetch = http::send,
        Clock& = systemClock());

    // Commands for the pages.
    WebBundleStatus web_bundle_status() const;
    void web_bundle_check_now(); // in the background
    Result<> web_bundle_apply_update() { return apply_pending_web_bundle(); }

    // Run a check and emit its events. Both block on the network.
    void run_background_web_bundle_check(Context const&);
    void run_manual_web_bundle_check(Context const&); // also applies the update and reloads the main window

    // Switches to the cache's active version. Fails with "no pending update" if that is already served.
    Result<> apply_pending_web_bundle();

    // The folder being served, or nullopt for the built-in pages. Selected on the first call.
    std::optional<Path> served_bundle();
    // Selects the served folder again, for example after it has become invalid.
    void switch_served_bundle();

private:
    Result<> check_web_bundle_update(Context const&);
    Result<http::ClientResponse> fetch_with_timeouts(Context const&, http::ClientRequest) const;
    Result<BundleManifest> fetch_manifest(Context const&) const;
    Result<std::string> download_bundle_archive(Context const&, BundleManifest const&) const;
    Result<> install_bundle(
        Path const& cache, std::string_view archive, BundleManifest const&, std::optional<std::string> const& active);
    void collect_garbage(Path const& cache, std::string const& version, std::optional<std::string> const& active);
    void report_unavailable(std::string_view check, Error const&);

    Result<Path> web_cache_dir() const;
    std::optional<std::string> usable_version(Path const& cache);
    std::optional<Path> select_asset_source();
    std::optional<std::string> served_bundle_version();
    void set_web_bundle_status(std::string_view state, std::optional<std::string> version = {});

    Result<Path> const app_local_data_dir_;
    ShellWindow& window_;
    Tasks& tasks_;
    Log& log_;
    http::Fetch const fetch_;
    Clock& clock_;

    std::mutex check_lock_; // serialises checks

    std::mutex markers_lock_; // guards the marker files

    mutable std::mutex status_lock_; // guards status_
    WebBundleStatus status_;

    std::once_flag first_selection_;
    std::shared_mutex served_lock_; // guards served_
    std::optional<Path> served_;
};

} // namespace zelvik
