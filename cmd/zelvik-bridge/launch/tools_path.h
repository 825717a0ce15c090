// The folders of small tools that the desktop shell brings along. AI coding tools expect ripgrep on their search path.
#pragma once

#include "base/result.h"

#include <string>

namespace zelvik::launch {

// Puts ZELVIK_TOOLS_DIR in front of this process's PATH, for every program that it will start. Only while there is one
// thread.
Result<> configureBundledTools();

// Does the same inside WSL, in front of a shell's command line; empty when ZELVIK_WSL_TOOLS_DIR holds no ripgrep.
std::string wslToolsShellPrefix();

} // namespace zelvik::launch
