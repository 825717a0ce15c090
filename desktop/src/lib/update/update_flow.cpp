/*
 * Takes an update from the check to the start of its installer. The two background checks and the
 * page command all look for a release first and pass the outcome to one shared flow, which asks
 * the user, stops the bridge, downloads and installs. Once the bridge has been stopped, the flow
 * ends either by exiting the app or by starting the bridge again.
 */
#include "lib/update/update_flow.h"

#include "common/app_configuration.h"

namespace zelvik {

using namespace std::chrono_literals;

// Without an update service a retry can't help, so the advice to check the connection is left out.
static std::string describe_failed_check(Error const& error)
{
    if (!HAS_UPDATE_SERVICE)
        return "This build has no update service. To update it, build a newer version.";
    return fmt::format("Zelvik could not look for updates. Check the connection, then try again.\n\n"
                       "What went wrong: {}",
        error.text());
}

UpdateFlow::UpdateFlow(
    ShellWindow& window, BridgeSupervisor& supervisor, Tasks& tasks, Log& output, Clock& clock, Updater updater)
    : window_(window)
    , supervisor_(supervisor)
    , tasks_(tasks)
    , output_(output)
    , clock_(clock)
    , updater_(std::move(updater))
{
}

void UpdateFlow::launch_update_check()
{
    tasks_.start("update check", [this](Context const& context) {
        // A failure goes to the log and no further, since nobody asked for this check.
        if (auto const done = run_update_flow(context, updater_.check(context), false); !done)
            output_("[updater] check failed: {}", done.error().text());
    });
}

void UpdateFlow::manual_update_check()
{
    tasks_.start("manual update check", [this](Context const& context) {
        auto const release = updater_.check(context);
        if (auto const done = run_update_flow(context, release, true); !done)
            output_("[updater] manual check failed: {}", done.error().text());
        // Only a failed check is shown here. If the installation fails, run_update_flow() has
        // already shown its own dialog, and a second would repeat it.
        if (!release)
            window_.show_error("No update found", describe_failed_check(release.error()));
    });
}

Result<> UpdateFlow::check_for_updates_now(Context const& context)
{
    // For an MSIX install the request succeeds without looking for anything, so the page sees no
    // error.
    if (!is_msix_install())
        return run_update_flow(context, updater_.check(context), true);
    output_("[updater] check_for_updates_now: ignored (MSIX install)");
    return {};
}

// Takes the check's result whole, so that a failed check leaves through the same return value as a
// failed installation.
Result<> UpdateFlow::run_update_flow(Context const& context, Result<std::optional<Release>> const& checked, bool manual)
{
    auto const release = TRY(checked);
    if (!release) {
        output_("[updater] already on latest version ({})", SHELL_VERSION);
        if (manual)
            window_.show_info(
                "Up to date", fmt::format("Zelvik {} is the latest version.\n\nNothing to install.", SHELL_VERSION));
        return {};
    }

    output_("[updater] update available: {} -> {}", SHELL_VERSION, release->version);
    auto const prompt = fmt::format("Zelvik {} is available (you have {}).\n\n"
                                    "Install the update now? The app will restart when it's done.",
        release->version, SHELL_VERSION);
    // The order matters: the supervisor is asked only once the user has chosen to install, and
    // nothing has been stopped if either says no.
    if (!window_.confirm("Update available", prompt, "Install", "Later", release->notes)
        || !supervisor_.confirm_stop(context)) {
        output_("[updater] user dismissed update prompt");
        return {};
    }

    if (supervisor_.stop_for_update(output_))
        (void)clock_.sleep(context, 500ms); // let the system release the executable
    auto const installed = download_and_install(context, *release);
    if (installed) {
        // Reached only when the installer has started. The bridge stays stopped, as the app is
        // about to exit.
        window_.exit(0);
        return {};
    }
    // The bridge was stopped for the installer, so every failure from here on must bring it back.
    supervisor_.start_bridge_sidecar();
    // An ended context means that the work was called off, so no dialog is opened for it.
    if (!context.ended())
        window_.show_error("The update was not installed",
            fmt::format("You still have Zelvik {}. Try again later.\n\nWhat went wrong: {}", SHELL_VERSION,
                installed.error().text()));
    return installed;
}

Result<> UpdateFlow::download_and_install(Context const& context, Release const& release)
{
    auto const package = TRY(updater_.download(context, release, [&](std::size_t received, std::string const& total) {
        // The total is empty if the size isn't known; progress is then not logged.
        if (!total.empty())
            output_("[updater] downloaded {}/{} bytes", received, total);
    }));
    output_("[updater] download complete, installing");
    return updater_.install(release, package);
}

} // namespace zelvik
