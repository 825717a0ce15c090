// The coding tools as the AI providers start them: with an environment and a folder of their own.
#pragma once

#include "launch/tool_launcher.h"

namespace zelvik::launch {

struct managedExecutable {
    std::string CLI;  // the tool's name
    std::string Path; // empty for a tool that was not found, or was found by name inside WSL
    cliLaunchMode Mode;
    bool Verified = false; // false for a tool that was not found, and for one that the developer environment names
};

managedExecutable resolveManagedCLIExecutable(Context const&, ToolLauncher&, std::string_view cli);

// OpenCode's program for runs of the code agent, which never use one inside WSL. It is not run: that takes seconds.
Result<Path> resolveOpencodeBinary(Environment const&);

// The command of a managed tool. It doesn't get the bridge's internal secret. An empty folder means the bridge's own.
Result<Command> managedCLICommandIn(ToolLauncher const&, std::vector<std::string> arguments,
    EnvironmentAdditions const&, std::string_view folder, managedExecutable const&);

// The same as a line for a shell inside WSL; the program is a word that is already quoted.
std::string managedWSLCommandLine(cliLaunchMode const&, std::string_view folder, EnvironmentAdditions const&,
    std::string_view program, std::vector<std::string> const& arguments);

} // namespace zelvik::launch
