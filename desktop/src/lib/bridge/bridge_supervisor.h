// Keeps the bridge running for as long as the shell does.
#pragma once

#include "base/clock.h"
#include "base/log.h"
#include "base/tasks.h"
#include "common/shell_window.h"
#include "lib/bridge/bridge_folders.h"
#include "platform/child_process.h"

#include <mutex>

namespace zelvik {

// One task starts the bridge, waits for its end, and starts it again after a delay that grows while it ends quickly.
// What the bridge prints goes to the log and, as the event "bridge-log", to the pages; its end is the event
// "bridge-terminated". The tasks must be joined before this object goes.
class BridgeSupervisor {
public:
    BridgeSupervisor(BridgePlaces, ShellWindow&, Tasks&, Log&, Clock& = systemClock());

    // Returns at once. Does nothing while a bridge is being kept alive, and after shut_down().
    void start_bridge_sidecar();

    // For good, and at any moment: when this returns, no bridge runs and none will be started. Takes some milliseconds
    // as a rule; a bridge that hangs can take most of a minute.
    void shut_down();

    // The same until start_bridge_sidecar() is called again: an installer wants to replace the program. When a bridge
    // runs, the updater's log is told first, and the answer is true.
    bool stop_for_update(Log& updater);

private:
    void keep_running(Context const& wanted);
    std::shared_ptr<ChildProcess> spawn_bridge_sidecar(Context const& wanted);
    Result<std::shared_ptr<ChildProcess>> start_child();
    std::optional<int> watch_bridge_sidecar(Context const& wanted, std::shared_ptr<ChildProcess> const&);
    void pass_on(std::string_view line);
    void stop_child(); // with the lock held
    bool leaves_by_itself(ChildProcess&);

    BridgePlaces const places_;
    BridgeFolders const folders_;
    ShellWindow& window_;
    Tasks& tasks_;
    Log& log_;
    Clock& clock_;

    Cancellation shutting_down_ { Context::background() };

    // Guards what follows. It is held for as long as a bridge takes to start or to stop, so that none can slip in
    // between.
    std::mutex child_lock_;
    std::shared_ptr<ChildProcess> child_;
    std::shared_ptr<Cancellation> wanted_; // of the last start: ended when its bridge is no longer to run
};

} // namespace zelvik
