// Commits what a coding tool has changed.
#pragma once

#include "base/context.h"
#include "platform/files.h"

#include <string>

namespace zelvik::runs {

// Commits everything that git doesn't ignore, as "Zelvik Agent", unsigned and without the project's hooks. Succeeds
// without a commit if nothing has changed.
Result<> commitWorktree(Context const&, Path const& worktree, std::string const& message);

} // namespace zelvik::runs
