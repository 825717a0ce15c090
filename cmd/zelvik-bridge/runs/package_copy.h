// A folder of installed packages, such as "node_modules", as the worktree of a run has it: a folder tree of its own,
// whose files are hard links to the user's. That takes no longer than a moment and no space, compilers and package
// managers find it like any other, and what a tool installs, generates or deletes there stays there.
#pragma once

#include "base/context.h"
#include "platform/files.h"

namespace zelvik::runs {

// Replaces the target. Where hard links can't be made, for example on another disk, and for the files that tools write
// to in place, it makes copies. If the context ends meanwhile, the copy counts as outdated.
void copyPackages(Context const&, Path const& source, Path const& target);

// Whether the source has other packages installed than when the folder was made by copyPackages().
bool isOutdatedCopy(Path const& source, Path const& folder);

// Whether a package manager has installed something in the folder itself.
bool hasOwnPackages(Path const& folder);

// Whether the folder says what is installed in it. In a workspace, only the one at its top does.
bool hasPackageList(Path const& folder);

// Replaces all hard links in the folder by copies. Somebody who writes to these changes no other file.
void copyLinkedFiles(Context const&, Path const& folder);

} // namespace zelvik::runs
