// Runs a project's own commands: dependency installation, build and tests.
#pragma once

#include "base/context.h"
#include "platform/files.h"

#include <string>
#include <string_view>
#include <vector>

namespace zelvik::runs {

struct ShellResult {
    std::string output; // standard output and standard error, in the order written
    bool ok = false;    // exited with status 0
};

// Runs the command with /bin/sh in the folder. What it has started in its process group ends with it, and all of it
// when the context ends. A blank command succeeds.
ShellResult runShellCommand(Context const&, Path const& folder, std::string_view command);

// What a browser test needs besides the bridge's own environment: a free port for the project's server. Empty for other
// commands.
std::vector<std::string> isolatedGateEnv(std::string_view command);

// "pnpm", "yarn" or "npm", by the folder's lock file.
std::string_view detectNodePM(Path const& folder);

} // namespace zelvik::runs
