// Start-up: parses the command line, opens the bridge's files in dependency order and runs the selected mode.
#pragma once

#include "core/build_stamps.h"

#include <string>
#include <vector>

namespace zelvik {

// Runs the program and returns its exit status. Call it before starting any thread, and call exitNow() afterwards:
// tasks that did not stop in time may still be running.
int runBridge(BuildStamps, std::vector<std::string> const& arguments);

} // namespace zelvik
