// How much room this computer has for local models.
#pragma once

#include "platform/system.h"

#include <cstdint>

namespace zelvik::llmserver {

// The running program's path, beside which the local engines lie. Tests replace it.
inline Result<Path> (*osExecutable)() = executablePath;

// Free bytes where a folder is or, while it doesn't exist, where it would be made. 0 when that can't be measured.
std::uint64_t freeDiskBytesAt(Path folder);

Result<std::uint64_t> systemTotalMemoryBytes();

} // namespace zelvik::llmserver
