// Git repositories that a sandboxed tool has created inside its worktree.
#pragma once

#include "platform/files.h"

namespace zelvik::sandbox {

// Turns them into ordinary folders, so that their files are committed. Their settings name programs that git would run
// on this computer, for example to find out whether the worktree has changed. So after a failure, run no git command
// that looks at the worktree's files.
Result<> removeNestedRepositories(Path const& worktree);

} // namespace zelvik::sandbox
