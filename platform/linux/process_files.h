// What the system says about any process.
#pragma once

#include "platform/files.h"
#include "platform/linux/descriptor.h"

namespace zelvik {

// The program that a process runs: a process id, or "self".
Result<Path> programOf(std::string const& process);

// Becomes readable when the process has ended. Empty, with errno set, when it can't be watched.
Descriptor watchProcess(int processId);

} // namespace zelvik
