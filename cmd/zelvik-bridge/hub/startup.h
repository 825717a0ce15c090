// Start-up: parses the command line, opens the bridge's files in dependency order and runs the selected mode.
#pragma once

#include "core/build_stamps.h"

#include <functional>
#include <string>
#include <vector>

namespace zelvik {

class Bridge;

// Runs the program and returns its exit status. Call it before starting any thread, and call exitNow() afterwards:
// tasks that did not stop in time may still be running.
// `extend` is called before the bridge starts to serve, for a program that adds providers of its own.
int runBridge(BuildStamps, std::vector<std::string> const& arguments, std::function<void(Bridge&)> const& extend = {});

} // namespace zelvik
