// Python modules that a project's build tools generate among its sources, such as "_version.py".
#pragma once

#include "base/context.h"
#include "platform/files.h"

namespace zelvik::runs {

// Copies those that git ignores into the worktree, which can't load the project without them. Keeps what is there.
void copyGeneratedModules(Context const&, Path const& source, Path const& worktree);

} // namespace zelvik::runs
