/*
 * Keeps the cached web UI up to date and chooses which bundle is served. A check fetches the
 * manifest, validates it, downloads the archive, unpacks it in a staging folder and then moves the
 * "active" marker. The served folder is a separate choice held in memory, so a new bundle stays
 * pending until it is applied or the program selects afresh. Separate locks cover whole checks,
 * the markers on disk, the served folder and the status. The status is set before the matching
 * event is emitted, so a listener that asks for it finds the new state.
 */
#include "web_bundle/web_bundles.h"

#include "base/crypto.h"
#include "base/log.h"
#include "common/app_configuration.h"
#include "common/service_addresses.h"
#include "web_bundle/bundle_archive.h"
#include "web_bundle/bundle_cache.h"

#include <atomic>
#include <thread>

namespace zelvik {
namespace {

using namespace std::chrono_literals;

constexpr auto phase_timeout = 20s; // for the response headers, and again for the body

http::ClientRequest request_to(std::string_view url)
{
    http::ClientRequest request { .url = std::string(url) };
    request.headers.set("User-Agent", PRODUCT_NAME.data());
    // The manifest holds the only digest, so anyone who could tamper with it in transit could inject pages.
    request.allowUrl = http::httpsOnly;
    return request;
}

Result<> check_status(std::string_view what, http::ClientResponse const& response)
{
    // Tested before the body is used, so that an HTTP error page is reported by its status and not
    // as a parse error or a size mismatch.
    if (response.status >= 400)
        return fail(Error(fmt::format("{} status: HTTP {} for {}", what, response.status, response.url),
            Cause::HttpStatus, response.status));
    return {};
}

// Extracts and validates an archive in a staging folder, which is removed on failure.
Result<> stage_bundle(std::string_view archive, Path const& staging)
{
    (void)removeAll(staging);
    TRY(within("mkdir staging", makeFolder(staging, Access::Ordinary)));
    // TRY isn't used from here on, because returning early would skip the removal of the staging
    // folder below.
    auto staged = within("extract", extract_bundle_zip(archive, staging));
    if (staged)
        staged = within("extracted bundle is invalid", validate_extracted_bundle(staging));
    if (!staged)
        (void)removeAll(staging);
    return staged;
}

} // namespace

// The folder is stored as a Result, so a failure to find it doesn't prevent construction. It
// surfaces in web_cache_dir(), and selection then falls back to the embedded assets.
WebBundles::WebBundles(
    Result<Path> app_local_data_dir, ShellWindow& window, Tasks& tasks, Log& log, http::Fetch fetch, Clock& clock)
    : app_local_data_dir_(std::move(app_local_data_dir))
    , window_(window)
    , tasks_(tasks)
    , log_(log)
    , fetch_(std::move(fetch))
    , clock_(clock)
{
}

// ---- Checks

void WebBundles::web_bundle_check_now()
{
    // The task uses this object, which must therefore outlive it.
    tasks_.start("web-bundle check", [this](Context const& context) { run_background_web_bundle_check(context); });
}

void WebBundles::run_background_web_bundle_check(Context const& context)
{
    if (auto const checked = check_web_bundle_update(context); !checked)
        report_unavailable("background", checked.error());
}

void WebBundles::run_manual_web_bundle_check(Context const& context)
{
    if (auto const checked = check_web_bundle_update(context); !checked)
        report_unavailable("manual", checked.error());
    // Tried even after a failed check, since an earlier background check may have left a bundle
    // pending. Without one, applying fails and the window isn't reloaded.
    if (apply_pending_web_bundle())
        window_.reload(std::string(MAIN_WINDOW.label));
}

void WebBundles::report_unavailable(std::string_view check, Error const& error)
{
    log_("[web-bundle] {} update check failed: {}", check, error.text());
    set_web_bundle_status("unavailable");
    window_.emit("web-bundle://unavailable", json::Object { { "reason", error.text() } });
}

Result<> WebBundles::check_web_bundle_update(Context const& context)
{
    // Held for the whole check, so a manual and a background check can't download or use the
    // staging folder at the same time.
    std::lock_guard const check_guard(check_lock_);
    set_web_bundle_status("checking");
    window_.emit("web-bundle://checking", nullptr);

    auto const cache = TRY(web_cache_dir());
    // The version marked in the cache, which may already be newer than the one being served.
    auto const active = usable_version(cache);
    log_("[web-bundle] current active: {}", active.value_or("(none)"));

    auto const manifest = TRY(fetch_manifest(context));
    auto const& version = manifest.version;
    if (auto const accepted = validate_bundle_manifest(manifest, SHELL_VERSION); !accepted) {
        auto const& reason = accepted.error().text();
        auto const& minimum = manifest.requirements.minimumShellVersion;
        log_("[web-bundle] incompatible bundle {}: {}", version, reason);
        {
            std::lock_guard const lock(status_lock_);
            status_ = { "incompatible", version, reason, minimum };
        }
        window_.emit("web-bundle://incompatible",
            json::Object { { "version", version }, { "minimumShellVersion", minimum }, { "reason", reason } });
        // An incompatible bundle counts as a completed check. Returning an error would make the
        // caller replace this status with "unavailable".
        return {};
    }
    // Only equality is tested, so a manifest that names a lower version is installed as well.
    // Without an active version the comparison is false.
    if (active == version) {
        log_("[web-bundle] already on latest ({})", version);
        set_web_bundle_status("up_to_date", version);
        window_.emit("web-bundle://up-to-date", nullptr);
        return {};
    }

    log_("[web-bundle] new version available: {} -> {}", active.value_or("(none)"), version);
    auto const archive = TRY(download_bundle_archive(context, manifest));
    TRY(install_bundle(cache, archive, manifest, active));
    log_("[web-bundle] cached version {} ready", version);
    set_web_bundle_status("updated", version);
    window_.emit("web-bundle://updated", json::Object { { "version", version } });
    collect_garbage(cache, version, active);
    return {};
}

// Applies separate timeouts to headers and body; the HTTP client only has one for the whole request.
Result<http::ClientResponse> WebBundles::fetch_with_timeouts(Context const& context, http::ClientRequest request) const
{
    // The second cancellation is derived from the first, so ending the exchange also ends the wait
    // for the headers.
    Cancellation exchange(context);
    Cancellation until_headers(exchange.context());
    request.onHeaders = [&until_headers, on_headers = std::move(request.onHeaders)](http::ClientResponse const& head) {
        until_headers.cancel();
        if (on_headers)
            on_headers(head);
    };
    std::atomic<bool> timed_out = false;
    // The first sleep is cut short when the headers arrive, and the second then gives the body its
    // own 20 s: headers after 15 s leave the body until 35 s. A sleep that runs its full time
    // yields true. The flag is set before the cancellation, so the failing fetch finds it set.
    std::jthread const watchdog([&] {
        timed_out
            = clock_.sleep(until_headers.context(), phase_timeout) || clock_.sleep(exchange.context(), phase_timeout);
        exchange.cancel();
    });
    auto response = fetch_(exchange.context(), request);
    // Wakes the watchdog once the fetch is over. Its destructor joins the thread, which would
    // otherwise sleep out its time. It is declared last and thus joined before the objects it
    // refers to are destroyed.
    exchange.cancel();
    // A response that was completed just as the time ran out is still used.
    if (!response && timed_out)
        return fail(Error(fmt::format("timed out after {} s", phase_timeout.count()), Cause::DeadlineExceeded));
    return response;
}

Result<BundleManifest> WebBundles::fetch_manifest(Context const& context) const
{
    auto const response = TRY(within("fetch manifest", fetch_with_timeouts(context, request_to(BUNDLE_MANIFEST_URL))));
    TRY(check_status("manifest", response));
    return within("parse manifest", parse_bundle_manifest(response.body));
}

Result<std::string> WebBundles::download_bundle_archive(Context const& context, BundleManifest const& manifest) const
{
    std::string archive;
    std::uint64_t received = 0;
    bool got_headers = false;
    auto request = request_to(manifest.url);
    request.onHeaders = [&](http::ClientResponse const&) { got_headers = true; };
    request.onBody = [&](std::string_view chunk) -> Result<> {
        received += chunk.size();
        // Memory stays limited to the announced size while the error can still give the true
        // count. With a size of 10, chunks of 8 and 4 bytes store 8 and count 12, which fails
        // below.
        if (received <= manifest.sizeBytes) // excess bytes are counted but not stored
            archive += chunk;
        return {};
    };
    auto const response = fetch_with_timeouts(context, request);
    // The flag shows in which phase the transfer broke off.
    if (!response)
        return fail(response.error().within(got_headers ? "read bundle bytes" : "fetch bundle"));
    TRY(check_status("bundle", *response));
    if (received != manifest.sizeBytes)
        return fail("bundle size mismatch: expected {}, received {}", manifest.sizeBytes, received);
    if (crypto::sha256Hex(archive) != manifest.sha256)
        return fail("bundle SHA-256 mismatch");
    return archive;
}

Result<> WebBundles::install_bundle(Path const& cache, std::string_view archive, BundleManifest const& manifest,
    std::optional<std::string> const& active)
{
    // The version becomes part of a path, so the manifest must have passed
    // validate_bundle_manifest(), which refuses separators, ".." and the marker names. Staging
    // inside the cache lets the final step be a plain rename.
    Path const staging = cache / (".staging-" + manifest.version);
    Path const folder = cache / manifest.version;
    TRY(stage_bundle(archive, staging));
    // Written before the rename, so that a folder with a version name already holds its manifest.
    TRY(within("write bundle metadata",
        replaceFile(staging / BUNDLE_METADATA_FILE, write_bundle_manifest(manifest), Access::Ordinary)));

    // usable_version() takes the same lock and so can't look at the cache halfway through the
    // exchange. The old folder must go first, as a rename doesn't replace a folder with content.
    std::lock_guard const lock(markers_lock_);
    (void)removeAll(folder);
    std::error_code failure;
    std::filesystem::rename(staging, folder, failure);
    if (failure)
        return fail("rename staging: {}", failure.message());
    if (active)
        TRY(write_bundle_marker(cache, "previous", *active));
    // Comes last: if an earlier step fails, the marker still names the former version.
    return write_bundle_marker(cache, "active", manifest.version);
}

void WebBundles::collect_garbage(
    Path const& cache, std::string const& version, std::optional<std::string> const& active)
{
    // The served version can be older than the active one. With 1.0 served, 1.1 active and 1.2
    // just installed, all three stay. Duplicates in the list do no harm.
    std::vector<std::string> keep { version };
    for (auto const& other : { active, served_bundle_version(), read_bundle_marker(cache, "previous") }) {
        if (other)
            keep.push_back(*other);
    }
    remove_old_bundles(cache, keep, log_);
}

// ---- Selecting the served bundle

Result<> WebBundles::apply_pending_web_bundle()
{
    auto const cache = TRY(web_cache_dir());
    auto const pending = usable_version(cache);
    auto const served = served_bundle_version();
    if (!pending || served == pending)
        return fail("no pending update");
    // The switch comes before clearing the cache; in the reverse order, requests in between could
    // fill it with old pages again. Reloading is left to the caller.
    switch_served_bundle();
    window_.clear_http_cache();
    set_web_bundle_status("up_to_date", pending);
    return {};
}

std::optional<Path> WebBundles::served_bundle()
{
    // The first request makes the choice, and later installs don't alter it; only
    // switch_served_bundle() does. An empty result, meaning embedded assets, is kept in the same
    // way.
    std::call_once(first_selection_, [this] {
        auto choice = select_asset_source();
        std::lock_guard const lock(served_lock_);
        served_ = std::move(choice);
    });
    std::shared_lock const lock(served_lock_);
    return served_;
}

std::optional<std::string> WebBundles::served_bundle_version()
{
    auto const folder = served_bundle();
    return folder ? std::optional(folder->filename().string()) : std::nullopt;
}

void WebBundles::switch_served_bundle()
{
    // Selection reads the disk and takes the markers lock, so it is done before locking. Readers
    // wait only for the move.
    auto choice = select_asset_source();
    std::lock_guard const lock(served_lock_);
    served_ = std::move(choice);
}

std::optional<Path> WebBundles::select_asset_source()
{
    auto const cache = web_cache_dir();
    auto const version = cache ? usable_version(*cache) : std::nullopt;
    if (!version) {
        log_("[web-bundle] using embedded asset resolver ({})",
            cache ? "no valid active bundle marker" : cache.error().text());
        return std::nullopt;
    }
    Path folder = *cache / *version;
    log_("[web-bundle] serving cached version {} from {}", *version, folder.native());
    return folder;
}

std::optional<std::string> WebBundles::usable_version(Path const& cache)
{
    std::lock_guard const lock(markers_lock_);
    return resolve_cached_bundle(cache, SHELL_VERSION, log_);
}

Result<Path> WebBundles::web_cache_dir() const
{
    Path const cache = TRY(within("app_local_data_dir", app_local_data_dir_)) / "web-cache";
    TRY(within("mkdir cache", makeFolder(cache, Access::Ordinary)));
    return cache;
}

// ---- Status

WebBundleStatus WebBundles::web_bundle_status() const
{
    std::lock_guard const lock(status_lock_);
    return status_;
}

void WebBundles::set_web_bundle_status(std::string_view state, std::optional<std::string> version)
{
    std::lock_guard const lock(status_lock_);
    // Replaces the whole status, which also clears the reason and minimum version left by an
    // incompatible bundle.
    status_ = { std::string(state), std::move(version), {}, {} };
}

} // namespace zelvik
