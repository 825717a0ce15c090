// The disk space and memory available for local models.
#pragma once

#include "platform/system.h"

#include <cstdint>

namespace zelvik::llmserver {

// The running program's path; the local engines are installed next to it. Tests replace it.
inline Result<Path> (*osExecutable)() = executablePath;

// Free bytes on the folder's file system, or on that of its nearest existing parent. 0 on failure.
std::uint64_t freeDiskBytesAt(Path folder);

Result<std::uint64_t> systemTotalMemoryBytes();

} // namespace zelvik::llmserver
