// The packages of a PHP project in the worktree of a run. Composer's autoloader looks for the project's own classes
// beside the folder in which its files really are. With a link to "vendor", PHP would load those of the source
// checkout.
#pragma once

#include "platform/files.h"

namespace zelvik::runs {

bool isComposerFolder(Path const& vendor);

// Makes a folder with hard links to the packages, which takes no longer than a moment and no space. The files that
// Composer and its plugins write to are copied.
void linkComposerPackages(Path const& source, Path const& target);

// Whether the folder still has what linkComposerPackages() made, and other packages were installed in the source since.
bool hasOldComposerPackages(Path const& source, Path const& target);

// Replaces the hard links by copies. Somebody who writes to these doesn't change the source.
void copyLinkedFiles(Path const& folder);

} // namespace zelvik::runs
