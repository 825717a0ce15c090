// Installs a worktree's own dependencies when those of the source checkout don't fit its branch.
#pragma once

#include "base/context.h"
#include "platform/files.h"

#include <string>

namespace zelvik::runs {

struct DependencyInstall {
    std::string command;
    std::string output;
    bool ran = false; // false if nothing had to be installed
    bool ok = true;
};

// If a file such as package.json differs between the source checkout and the base branch, removes the links to the
// source checkout's dependencies and runs the install command. But the user's virtual environment stays as it is.
DependencyInstall prepareWorktreeDependencies(
    Context const&, Path const& source, Path const& worktree, std::string const& baseBranch);

// The same for a branch that has changed such a file itself, if the project has an install command.
DependencyInstall installChangedDependencies(
    Context const&, Path const& source, Path const& worktree, std::string const& baseBranch);

// Whether a file such as package.json has changed: in the checkout compared to the base (true if git fails), or on the
// worktree's branch since it left the base (false if git fails).
bool dependencyManifestsDifferFromBase(Context const&, Path const& source, std::string const& baseBranch);
bool manifestChangedOnBranch(Context const&, Path const& worktree, std::string const& baseBranch);

// Empty if the project needs none.
std::string installCommandFor(Path const& worktree);

} // namespace zelvik::runs
