// The two ways to end the bridge.
#pragma once

#include "base/clock.h"
#include "lib/bridge/bridge_config.h"
#include "platform/child_process.h"

namespace zelvik {

// Asks the bridge to shut down, and waits until its port is closed. False when it doesn't answer, refuses, or still
// listens after 5 s. It may then need some more seconds to save and leave.
bool stop_bridge_gracefully(Result<Path> const& config = bridge_config_path(), Clock& = systemClock());

// With everything that it has started.
void kill_bridge_tree(ChildProcess&);

} // namespace zelvik
