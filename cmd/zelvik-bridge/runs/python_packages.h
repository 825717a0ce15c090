// Python projects keep their packages in ".venv" or "venv". A run's worktree has a link to the user's.
#pragma once

#include "base/context.h"
#include "platform/files.h"

#include <string>

namespace zelvik::runs {

// Installs the packages of requirements.txt. Empty if that isn't possible, or would install the project itself: the
// user's Python would then load it from the worktree.
std::string pipInstallCommand(Path const& worktree);

// The worktree's "src" folder, if Python would load the one in the source checkout, because the project was installed
// there with "pip install -e ."; empty otherwise. Also empty if modules were generated there, which the worktree lacks.
Path ownPythonSources(Context const&, Path const& worktree);

} // namespace zelvik::runs
