// The Claude helper, a Node.js script through which the bridge drives Claude Code. It and a compressed copy of Claude
// Code come with the desktop shell.
#pragma once

#include "launch/managed_tool.h"

namespace zelvik::launch {

inline constexpr ErrorKind errNodeNotFound { "Zelvik runs Claude Code with Node.js 18 or newer, which was not found" };

// The script in ZELVIK_CLAUDE_HELPER_DIR; empty if there is none.
Path resolveManagedClaudeHelper(Environment const&);

// Unpacks the copy of Claude Code that came with the helper, unless a verified one is in the cache. Returns its path;
// empty if no copy came with the helper.
Result<Path> materializeManagedClaudeCLI(Environment const&, Path const& helper);

// The command that starts the helper where the given Claude Code runs. ZELVIK_CLAUDE_CLI_PATH tells it which Claude
// Code to use: the unpacked copy, else the given one.
Result<Command> managedClaudeHelperCommandIn(ToolLauncher const&, Path const& helper, EnvironmentAdditions,
    std::string_view folder, managedExecutable const& claude);

} // namespace zelvik::launch
