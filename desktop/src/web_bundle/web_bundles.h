// Keeps the shell's pages current: asks the service for a newer web-UI bundle, caches and verifies it, and decides
// which one is served. A check only ever changes the cache; what people see changes when a pending version is applied,
// or at the next start.
#pragma once

#include "base/clock.h"
#include "base/tasks.h"
#include "common/shell_window.h"
#include "net/http_client.h"
#include "web_bundle/bundle_manifest.h"

#include <mutex>
#include <shared_mutex>

namespace zelvik {

// The last state as the pages see it. `state` is one of "idle", "checking", "up_to_date", "updated", "incompatible" and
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
    using Fetch = std::function<Result<http::ClientResponse>(Context const&, http::ClientRequest const&)>;

    // The cache is the folder "web-cache" in the given one. The tasks must be joined before this object goes.
    WebBundles(
        Result<Path> app_local_data_dir, ShellWindow&, Tasks&, Log&, Fetch fetch = http::send, Clock& = systemClock());

    // The commands of the pages.
    WebBundleStatus web_bundle_status() const;
    void web_bundle_check_now(); // in the background
    Result<> web_bundle_apply_update() { return apply_pending_web_bundle(); }

    // Whole checks with all they report. They take as long as the network does.
    void run_background_web_bundle_check(Context const&);
    void run_manual_web_bundle_check(Context const&); // applies what is pending, and reloads the main window

    // Serves the version that the cache holds ready. Fails with "no pending update" when that is served already.
    Result<> apply_pending_web_bundle();

    // The folder that pages are served from; nothing for the pages built into the program. The first call chooses.
    std::optional<Path> served_bundle();
    // Chooses again, after the served folder has gone bad.
    void switch_served_bundle();

private:
    Result<> check_web_bundle_update(Context const&);
    Result<http::ClientResponse> fetch_in_time(Context const&, http::ClientRequest) const;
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
    Fetch const fetch_;
    Clock& clock_;

    std::mutex check_lock_; // held for a whole check, so that checks follow each other

    std::mutex markers_lock_; // held while the cache's markers are read and repaired, or written

    mutable std::mutex status_lock_; // guards status_
    WebBundleStatus status_;

    std::once_flag first_choice_;
    std::shared_mutex served_lock_; // guards served_
    std::optional<Path> served_;
};

} // namespace zelvik
