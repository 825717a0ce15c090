// Runs a tool that writes to a terminal, and collects its output as plain lines.
#pragma once

#include "platform/child_process.h"

#include <functional>

namespace zelvik::launch {

// Runs the command to its end on a terminal of its own. Calls the function with every line that is not empty without
// its control sequences, "\n" included. Fails with the context's error when that ends, which kills the program, and for
// an exit status other than 0.
Result<> spawnInPseudoConsole(Context const&, Command const&, std::function<void(std::string_view)> const& onLine);

// Removes terminal control sequences and carriage returns.
std::string stripANSI(std::string text);

} // namespace zelvik::launch
