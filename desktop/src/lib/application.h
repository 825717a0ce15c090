// Assembles the shell and implements its start-up and shutdown. Uses the windows only through their interfaces.
#pragma once

#include "capture/capture_supervisor.h"
#include "lib/bridge/bridge_commands.h"
#include "lib/coding_tools.h"
#include "lib/commands.h"
#include "lib/deep_link.h"
#include "lib/desktop.h"
#include "lib/update/update_flow.h"
#include "web_bundle/app_protocol.h"
#include "web_bundle/web_bundles.h"

#include <atomic>

namespace zelvik {

// Runs the shell and returns the exit status. If an instance is already running for this user, forwards the arguments
// to it instead. Background tasks may still be running on return, so the caller must exit without running destructors.
int run_app(ShellWindow&, Desktop&, std::vector<std::string> const& arguments);

class Application {
public:
    Application(ShellWindow&, Desktop&, Log& output, Log& errors, BridgePaths = BridgePaths::for_current_process(),
        http::Fetch = http::send);
    ~Application(); // joins all background tasks

    // Called by the window layer on the UI thread.
    void setup_app(std::vector<std::string> const& arguments); // once, after the main window opens
    void handle_menu_event(std::string_view id);               // menu bar or tray menu
    void handle_tray_icon_event();                             // left click
    void on_quick_capture_shortcut();
    void handle_quit_request(); // by the user; asks first if something is running
    void dispatch_command(Caller const&, std::string_view name, std::string arguments, Commands::ResultCallback);
    // Called on exit. Stops the bridge, waits for it to exit, and prevents restarts.
    void handle_run_event();

    // Thread-safe.
    void on_second_instance(std::vector<std::string> const& arguments);
    AppResponse handle_app_protocol(std::string_view request_path);

    // Cancels the background tasks and waits for them until the timeout.
    void join_tasks(Duration timeout);

private:
    Result<> build_chrome(bool is_msix);
    void run_in_main(std::string_view script);
    void sync_now();
    void check_for_updates();
    void open_diagnostics_folder();

    ShellWindow& window_;
    Desktop& desktop_;
    Log& errors_;
    BridgePaths const paths_;
    std::atomic<bool> asks_to_quit_ = false;
    Cancellation running_ { Context::background() };
    Tasks tasks_;

    BridgeSupervisor bridge_;
    PendingDeepLink deep_link_;
    CaptureSupervisor capture_;

    WebBundles web_bundles_;
    AppProtocol protocol_;
    UpdateFlow updates_;
    BridgeCommands bridge_commands_;
    CodingTools coding_tools_;
    Commands commands_;
};

} // namespace zelvik
