#include "lib/application.h"

#include "lib/console_log.h"
#include "lib/dialogs.h"
#include "lib/quick_capture.h"
#include "platform/single_instance.h"
#include "platform/system.h"

#include <algorithm>

namespace zelvik {

using namespace std::chrono_literals;

// Only one instance may use a data folder, because of the bridge and the web storage.
static Result<std::unique_ptr<SingleInstance>> claim_single_instance(std::vector<std::string> const& arguments)
{
    Path const data = TRY(app_local_data_dir());
    TRY(makeFolder(data, Access::Private));
    // The timeout is long because the other instance may be exiting and waiting for a hung bridge.
    return SingleInstance::claim(Context::background().withTimeout(90s), data, "shell", json::encode(arguments));
}

int run_app(ShellWindow& window, Desktop& desktop, std::vector<std::string> const& arguments)
{
    // Static, because a task that outlives this function still uses them.
    static ConsoleLog output(1), errors(2);

    auto instance = claim_single_instance(arguments);
    if (!instance) {
        errors("Zelvik can't start: {}", instance.error().text());
        desktop.show_start_failure(instance.error().text());
        return 1;
    }
    if (!*instance)
        return 0;

    auto& application = *new Application(window, desktop, output, errors);
    std::optional<int> status;
    {
        // From here on, a termination signal causes an orderly exit that also stops the bridge.
        TerminationWatch const termination([&] { window.exit(0); });
        (*instance)->listen([&](std::string const& message) {
            if (auto const forwarded = json::decode<std::vector<std::string>>(message))
                application.on_second_instance(*forwarded);
        });
        status = desktop.run(application, arguments);
        (*instance)->stopListening();
    }
    application.handle_run_event();
    desktop.close();
    application.join_tasks(2s);

    if (!status) {
        instance->reset();
        if (auto const program = executablePath())
            (void)startDetached({ .program = *program });
    }
    return status.value_or(0);
}

Application::Application(
    ShellWindow& window, Desktop& desktop, Log& output, Log& errors, BridgePaths paths, http::Fetch fetch)
    : window_(window)
    , desktop_(desktop)
    , errors_(errors)
    , paths_(std::move(paths))
    , tasks_(running_.context(), errors)
    , bridge_(paths_, window, tasks_, errors)
    , deep_link_(window, errors)
    , capture_(window)
    , web_bundles_(paths_.local_data_folder, window, tasks_, errors, fetch)
    , protocol_(web_bundles_, built_in_assets(), errors)
    , updates_(window, bridge_, tasks_, output, systemClock(), Updater(fetch))
    , bridge_commands_(paths_)
    , commands_({ window, desktop, bridge_commands_, coding_tools_, updates_, capture_, web_bundles_, deep_link_,
                    paths_.config },
          tasks_)
{
}

Application::~Application()
{
    handle_run_event();
    join_tasks(1h);
}

// ---- Start-up

void Application::setup_app(std::vector<std::string> const& arguments)
{
    bridge_.start_bridge_sidecar();

    bool const is_msix = is_msix_install();
    if (is_msix)
        errors_.write("[updater] skipping launch update check (running as MSIX/Microsoft Store install)");
    else
        updates_.launch_update_check();

    if (auto const built = build_chrome(is_msix); !built)
        errors_("[chrome] menu/tray setup failed: {}", built.error().text());
    if (auto const registered = desktop_.register_shortcut(QUICK_CAPTURE_SHORTCUT); !registered)
        errors_("[quick-capture] global shortcut registration failed: {}", registered.error().text());

    if (arguments.size() > 1) // possibly started by a deep link
        on_second_instance(arguments);
    web_bundles_.web_bundle_check_now();
}

Result<> Application::build_chrome(bool is_msix)
{
    TRY(desktop_.set_menu_bar(menu_bar(is_msix)));
    return desktop_.set_tray_icon(tray_menu(is_msix));
}

// ---- Events

void Application::handle_menu_event(std::string_view id)
{
    using Action = void (*)(Application&);
    static constexpr std::pair<std::string_view, Action> actions[] = {
        { "file_new_doc", [](Application& shell) { shell.window_.emit("menu-action", "new-document"); } },
        { "history_back", [](Application& shell) { shell.run_in_main("window.history.back()"); } },
        { "history_forward", [](Application& shell) { shell.run_in_main("window.history.forward()"); } },
        { "history_reload", [](Application& shell) { shell.run_in_main("window.location.reload()"); } },
        { "help_check_updates", [](Application& shell) { shell.check_for_updates(); } },
        { "help_open_diagnostics", [](Application& shell) { shell.open_diagnostics_folder(); } },
        { "tray_show", [](Application& shell) { shell.handle_tray_icon_event(); } },
        { "tray_quick_capture", [](Application& shell) { shell.on_quick_capture_shortcut(); } },
        { "tray_sync", [](Application& shell) { shell.sync_now(); } },
        { "tray_check_updates", [](Application& shell) { shell.check_for_updates(); } },
    };
    auto const action = std::ranges::find(actions, id, &std::pair<std::string_view, Action>::first);
    if (action != std::end(actions))
        action->second(*this);
}

void Application::run_in_main(std::string_view script)
{
    window_.run_script(std::string(MAIN_WINDOW.label), std::string(script));
}

// The page shows how a sync goes. Without a page, a notification does.
void Application::sync_now()
{
    if (!desktop_.page_url(MAIN_WINDOW.label).empty())
        return window_.emit("menu-action", "sync-now");
    tasks_.start("sync", [this](Context const& context) {
        auto const synced = bridge_commands_.sync_to_end(context);
        if (!synced)
            errors_("[sync] {}", synced.error().text());
        window_.notify(synced ? "Your documents are up to date" : "Your documents could not be synced",
            synced ? "" : "Open Zelvik to see why.");
    });
}

void Application::check_for_updates()
{
    tasks_.start(
        "web-bundle check", [this](Context const& context) { web_bundles_.run_manual_web_bundle_check(context); });
    if (is_msix_install())
        errors_.write("[updater] native manual check ignored (MSIX install)");
    else
        updates_.manual_update_check();
}

void Application::open_diagnostics_folder()
{
    tasks_.start("diagnostics folder", [this](Context const&) {
        auto const opened = open_bridge_resource(window_, "diagnostics", paths_.config);
        if (opened)
            return;
        errors_("[diagnostics] {}", opened.error().text());
        window_.show_error("Diagnostics unavailable",
            "Zelvik could not open the diagnostics folder. Please try again or contact support.");
    });
}

void Application::handle_tray_icon_event()
{
    window_.show_main_window();
}

void Application::on_quick_capture_shortcut()
{
    open_quick_capture_window(desktop_);
}

void Application::handle_quit_request()
{
    if (asks_to_quit_.exchange(true))
        return;
    auto ask = [this](Context const& context) {
        if (bridge_.confirm_stop(context))
            window_.exit(0);
        asks_to_quit_ = false;
    };
    if (!tasks_.start("quit", std::move(ask))) // Zelvik is closing already
        window_.exit(0);
}

void Application::on_second_instance(std::vector<std::string> const& arguments)
{
    deep_link_.on_second_instance(arguments);
}

void Application::dispatch_command(
    Caller const& caller, std::string_view name, std::string arguments, Commands::ResultCallback on_result)
{
    commands_.dispatch_command(caller, name, std::move(arguments), std::move(on_result));
}

AppResponse Application::handle_app_protocol(std::string_view request_path)
{
    return protocol_.handle_app_protocol(request_path);
}

// ---- Shutdown

void Application::handle_run_event()
{
    bridge_.shut_down();
}

void Application::join_tasks(Duration timeout)
{
    running_.cancel();
    tasks_.join(timeout);
}

} // namespace zelvik
