// Python projects keep their packages in a virtual environment, ".venv" or "venv". The worktree of a run has one of its
// own, on top of the user's: Python finds the user's packages where they are, after those that the run has installed.
#pragma once

#include "base/context.h"
#include "platform/files.h"

#include <map>
#include <string>

namespace zelvik::runs {

inline constexpr char const* virtualEnvironments[] = { ".venv", "venv" };

// Makes the worktree's environment, or adds to it what the user has installed since. A project that was installed with
// "pip install -e ." is loaded from the worktree. Environments of other kinds are linked.
void layerEnvironment(Context const&, Path const& checkout, Path const& worktree, Path const& name);

// Whether layerEnvironment() has made it.
bool isLayered(Path const& environment);

// What the Python of another environment needs, given the inherited PYTHONPATH and PATH: the worktree's "src" folder,
// if the project was installed there, as it would load the source checkout's. If the user's environment was active when
// Zelvik started, the worktree's takes its place.
std::map<std::string, std::string> pythonVariables(
    Path const& worktree, std::string_view pythonPath, std::string_view path = {});

// PATH for a command, with the programs of the folder's environment, as in a shell in which it is active. Without them
// if pytest is only installed elsewhere.
std::string programPath(Path const& folder, std::string_view command, std::string_view inherited);

} // namespace zelvik::runs
