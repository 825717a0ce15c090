// The tools bundled with the desktop shell. AI coding tools expect ripgrep on their search path.
#pragma once

#include "base/result.h"

#include <string>

namespace zelvik::launch {

// Prepends ZELVIK_TOOLS_DIR to this process's PATH, which child processes inherit. Call it before starting any thread.
Result<> configureBundledTools();

// A prefix for a shell command that does the same inside WSL; empty if ZELVIK_WSL_TOOLS_DIR has no ripgrep.
std::string wslToolsShellPrefix();

} // namespace zelvik::launch
