// Information about any process, from /proc and pidfd.
#pragma once

#include "platform/files.h"
#include "platform/linux/descriptor.h"

namespace zelvik {

// The executable of a process. Takes a process id or "self".
Result<Path> programOf(std::string const& process);

// A descriptor that becomes readable when the process exits. On failure it is empty and errno is set.
Descriptor watchProcess(int processId);

} // namespace zelvik
