// The tools bundled with the desktop shell. AI coding tools expect ripgrep on their search path.
#pragma once

#include "launch/environment.h"

namespace zelvik::launch {

// Prepends ZELVIK_TOOLS_DIR to this process's PATH, which child processes inherit. Call it before starting any thread.
Result<> configureBundledTools();

// A prefix for a shell command that does the same inside WSL; empty if ZELVIK_WSL_TOOLS_DIR has no ripgrep.
std::string wslToolsShellPrefix(Environment const&);

} // namespace zelvik::launch
