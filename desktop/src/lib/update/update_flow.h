// The self-update flow: prompts the user, stops the bridge and starts the new release's installer.
#pragma once

#include "lib/bridge/bridge_supervisor.h"
#include "lib/update/updater.h"

namespace zelvik {

class UpdateFlow {
public:
    // `output` is the shell's standard output. Join the tasks before destroying this object.
    UpdateFlow(ShellWindow&, BridgeSupervisor&, Tasks&, Log& output, Clock& = systemClock(), Updater = Updater());

    // Both run in the background; don't call them for an MSIX install. Only the manual check shows a dialog if there is
    // no update, or if none could be looked for.
    void launch_update_check();
    void manual_update_check();

    // The command for pages, which show its error. Blocks on the user and the network: don't call it on the UI thread.
    Result<> check_for_updates_now(Context const&);

private:
    Result<> run_update_flow(Context const&, Result<std::optional<Release>> const&, bool manual);
    Result<> download_and_install(Context const&, Release const&);

    ShellWindow& window_;
    BridgeSupervisor& supervisor_;
    Tasks& tasks_;
    Log& output_;
    Clock& clock_;
    Updater const updater_;
};

} // namespace zelvik
