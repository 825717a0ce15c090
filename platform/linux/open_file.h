// Opening files by path.
#pragma once

#include "platform/files.h"
#include "platform/linux/descriptor.h"

#include <fcntl.h>

namespace zelvik {

// open(2), closed in every child process.
Result<Descriptor> openFile(Path const&, int flags, mode_t permissions = 0);

// A path with a NUL names another file to the system than to its caller.
Result<> checkPath(Path const&);

} // namespace zelvik
