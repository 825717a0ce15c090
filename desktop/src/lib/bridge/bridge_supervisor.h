// Runs the bridge as a child process and restarts it when it exits.
#pragma once

#include "base/clock.h"
#include "base/log.h"
#include "base/tasks.h"
#include "common/shell_window.h"
#include "lib/bridge/bridge_folders.h"
#include "platform/child_process.h"

#include <mutex>

namespace zelvik {

// One task starts the bridge, waits for it to exit and restarts it, with exponential backoff after short runs. The
// bridge's output goes to the log and to the pages as "bridge-log" events; each exit is a "bridge-terminated" event.
// Join the tasks before destroying this object.
class BridgeSupervisor {
public:
    BridgeSupervisor(BridgePaths, ShellWindow&, Tasks&, Log&, Clock& = systemClock());

    // Returns immediately. Does nothing if supervision is already running, or after shut_down().
    void start_bridge_sidecar();

    // Whether the bridge may be stopped. Asks the user if that would end something, so don't call it on the UI thread.
    bool confirm_stop(Context const&);

    // Stops the bridge permanently; may be called at any time. Usually takes milliseconds, but up to a minute if the
    // bridge hangs.
    void shut_down();

    // Stops the bridge until the next start_bridge_sidecar(), so that an installer can replace it. If a bridge was
    // running, logs that to `updater` and returns true.
    bool stop_for_update(Log& updater);

private:
    void supervise(Context const& supervision);
    std::shared_ptr<ChildProcess> spawn_bridge_sidecar(Context const& supervision);
    Result<std::shared_ptr<ChildProcess>> start_child();
    std::optional<int> watch_bridge_sidecar(Context const& supervision, std::shared_ptr<ChildProcess> const&);
    void forward_line(std::string_view line);
    void stop_child(); // requires child_lock_
    bool stop_gracefully(ChildProcess&);

    BridgePaths const paths_;
    BridgeFolders const folders_;
    ShellWindow& window_;
    Tasks& tasks_;
    Log& log_;
    Clock& clock_;

    Cancellation shutting_down_ { Context::background() };

    // Guards the fields below. Held for a whole start or stop, so that the two can't interleave.
    std::mutex child_lock_;
    std::shared_ptr<ChildProcess> child_;
    std::shared_ptr<Cancellation> supervision_; // of the current supervision task; cancelled to stop it
};

} // namespace zelvik
