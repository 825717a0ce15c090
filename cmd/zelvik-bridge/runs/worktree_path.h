// Paths in the worktree of a run, where a coding tool can have left links to the user's other files.
#pragma once

#include "platform/files.h"

namespace zelvik::runs {

// Whether the path, or a folder above it in the worktree, is a link.
bool leadsThroughLink(Path const& worktree, Path const& path);

} // namespace zelvik::runs
