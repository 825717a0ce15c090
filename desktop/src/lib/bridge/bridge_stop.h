// Graceful and forced shutdown of the bridge.
#pragma once

#include "base/clock.h"
#include "lib/bridge/bridge_config.h"
#include "platform/child_process.h"

namespace zelvik {

// Requests a shutdown and waits until the bridge's port is closed. Returns false if the bridge doesn't respond,
// refuses, or still listens after 5 s. After success the process may need some more seconds to save and exit.
bool stop_bridge_gracefully(Result<Path> const& config = bridge_config_path(), Clock& = systemClock());

// Kills the bridge and all its descendants.
void kill_bridge_tree(ChildProcess&);

} // namespace zelvik
