// Keeps the bridge running for as long as the shell does.
#pragma once

#include "base/clock.h"
#include "base/log.h"
#include "base/tasks.h"
#include "lib/bridge_folders.h"
#include "platform/child_process.h"
#include "shell_window.h"

#include <mutex>

namespace zelvik {

// One task starts the bridge, waits for its end and starts it again after a delay that grows while it ends quickly.
// What it prints goes to the log and, as the event "bridge-log", to the pages; its end is the event
// "bridge-terminated". Call shut_down() before the tasks are joined, and join them before this object goes.
class BridgeSupervisor {
public:
    BridgeSupervisor(BridgePlaces, ShellWindow&, Tasks&, Log&, Clock& = systemClock());

    // Returns at once. Before the first start it ends what a shell that crashed has left behind. Does nothing while the
    // bridge is being kept alive, and after shut_down().
    void start_bridge_sidecar();

    // For good: no bridge runs when this returns, and none is started any more, whatever was going on. Usually a matter
    // of milliseconds; a bridge that hangs can take half a minute. A second call has nothing left to do.
    void shut_down();

    // The same, until start_bridge_sidecar() is called again: an installer wants to replace the bridge's program. Says
    // so in the updater's log when a bridge runs; else the answer is false.
    bool stop_for_update(Log& updater);

private:
    void keep_running(Context const& shell, Context const& wanted);
    std::shared_ptr<ChildProcess> spawn_bridge_sidecar(Context const& wanted);
    std::optional<int> watch_bridge_sidecar(Context const& shell, std::shared_ptr<ChildProcess> const&);
    void pass_on(std::string_view line);
    void stop(ChildProcess&);

    BridgePlaces const places_;
    BridgeFolders const folders_;
    ShellWindow& window_;
    Tasks& tasks_;
    Log& log_;
    Clock& clock_;

    Cancellation shutting_down_ { Context::background() };

    // Held while a bridge is started and while one is stopped, so that none slips in between. Guards what follows.
    std::mutex child_lock_;
    std::shared_ptr<ChildProcess> child_;
    std::shared_ptr<Cancellation> wanted_; // ends when the bridge is no longer to run; each start makes a new one
};

} // namespace zelvik
