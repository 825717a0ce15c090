// What a bridge leaves running when it, or the shell above it, was killed.
#pragma once

#include "lib/bridge/bridge_folders.h"

namespace zelvik {

// Ends daemons of this installation that work on this user's settings, with everything that they have started. Bridges
// that serve a coding tool are left alone. Nothing of the kind may be meant to run.
void end_stray_bridges(Path const& bridge);

// Ends model servers whose bridge is gone: each keeps gigabytes.
void end_stray_model_servers(Path const& bridge, BridgeFolders const&);

} // namespace zelvik
