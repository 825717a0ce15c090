// Opening files by path.
#pragma once

#include "platform/files.h"
#include "platform/linux/descriptor.h"

#include <fcntl.h>
#include <sys/stat.h>

namespace zelvik {

// open(2) with O_CLOEXEC.
Result<Descriptor> openFile(Path const&, int flags, mode_t permissions = 0);

// For reading. Refuses devices and pipes, which can be endless or keep the reader waiting: a folder that somebody else
// has written may hold them, or links to them.
Result<Descriptor> openRegularFile(Path const&, struct stat&);

// Refuses a path that contains a NUL, where the system would truncate it.
Result<> checkPath(Path const&);

} // namespace zelvik
