// Opening files by path.
#pragma once

#include "platform/files.h"
#include "platform/linux/descriptor.h"

#include <fcntl.h>

namespace zelvik {

// open(2) with O_CLOEXEC.
Result<Descriptor> openFile(Path const&, int flags, mode_t permissions = 0);

// Refuses a path that contains a NUL, where the system would truncate it.
Result<> checkPath(Path const&);

} // namespace zelvik
