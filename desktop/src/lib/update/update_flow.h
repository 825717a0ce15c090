// Updates the shell itself: asks the person, stops the bridge, and hands over to the new release's installer.
#pragma once

#include "lib/bridge/bridge_supervisor.h"
#include "lib/update/updater.h"

namespace zelvik {

class UpdateFlow {
public:
    // The log is the shell's standard output. The tasks must be joined before this object goes.
    UpdateFlow(ShellWindow&, BridgeSupervisor&, Tasks&, Log& output, Clock& = systemClock(), Updater = Updater());

    // Both run in the background; neither is for an installation that the system updates. Only the manual one says so
    // when there is nothing new.
    void launch_update_check();
    void manual_update_check();

    // The pages' command. Takes as long as the person and the network do: not for the window's thread.
    Result<> check_for_updates_now(Context const&);

private:
    Result<> run_update_flow(Context const&, bool manual);
    Result<> hand_over(Context const&, Release const&);

    ShellWindow& window_;
    BridgeSupervisor& supervisor_;
    Tasks& tasks_;
    Log& output_;
    Clock& clock_;
    Updater const updater_;
};

} // namespace zelvik
