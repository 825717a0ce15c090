// From the command line to a running bridge, in a fixed order: later steps read what earlier ones made.
#pragma once

#include "core/build_stamps.h"

#include <string>
#include <vector>

namespace zelvik {

// Runs the program and gives its exit status. Must be called with one thread running. Afterwards the process leaves at
// once: work that outlasted its time may still use what is left.
int runBridge(BuildStamps, std::vector<std::string> const& arguments);

} // namespace zelvik
