// What /proc says about processes.
#pragma once

#include "platform/files.h"

namespace zelvik {

// The program that a process runs: a process id, or "self".
Result<Path> programOf(std::string const& process);

} // namespace zelvik
