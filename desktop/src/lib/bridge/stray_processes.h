// Cleans up processes that were left running when a bridge or the shell was killed.
#pragma once

#include "lib/bridge/bridge_folders.h"

namespace zelvik {

// Kills the daemons of this installation and home folder, with their descendants. Stdio bridges are not affected. Call
// it only while the shell has no bridge of its own running.
void kill_stray_bridges(Path const& bridge);

// Kills model servers whose bridge has exited; each holds gigabytes of memory.
void kill_stray_model_servers(Path const& bridge, BridgeFolders const&);

} // namespace zelvik
