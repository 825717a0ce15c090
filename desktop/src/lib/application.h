// The shell as a whole: what it is made of, how it starts, how it ends. It knows its windows by their interface only.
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

namespace zelvik {

// Runs the shell from its start to its end, and gives the exit status. When another shell runs for the same user, that
// one is told instead. Something in the background may be late: the process is then to leave without running
// destructors.
int run_app(ShellWindow&, Desktop&, std::vector<std::string> const& arguments);

class Application {
public:
    Application(ShellWindow&, Desktop&, Log& output, Log& errors, BridgePlaces = BridgePlaces::of_this_program(),
        WebBundles::Fetch = http::send);
    ~Application(); // waits for all that runs in the background

    // The window layer calls these, on its thread.
    void setup_app(std::vector<std::string> const& arguments); // once, when the main window stands
    void handle_menu_event(std::string_view id);               // of the menu bar or the tray
    void handle_tray_icon_event();                             // a click of the left button
    void on_quick_capture_shortcut();
    void dispatch_command(Caller const&, std::string_view name, std::string arguments, Commands::Answer);
    // The program is to end. Waits until the bridge has left, and sees to it that no other is started.
    void handle_run_event();

    // These are safe from every thread.
    void on_second_instance(std::vector<std::string> const& arguments);
    AppResponse handle_app_protocol(std::string_view request_path);

    // Ends what runs in the background, and waits for it, up to the limit.
    void finish(Duration limit);

private:
    Result<> build_chrome(bool is_msix);
    void run_in_main(std::string_view script);
    void check_for_updates();
    void open_diagnostics_folder();

    ShellWindow& window_;
    Desktop& desktop_;
    Log& errors_;
    BridgePlaces const places_;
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
