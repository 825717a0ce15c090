// The coding tools as the AI providers start them: with an environment and a folder of their own.
#pragma once

#include "launch/tool_launcher.h"

namespace zelvik::launch {

enum class managedExecutableSource {
    Discovered,
    ExternalOverride, // the developer environment names it
    ManagedStaged,    // from the folder in OPENCODE_DIR, which the desktop shell sets
};

struct managedExecutable {
    std::string CLI;  // the tool's name
    std::string Path; // empty for a tool that was not found, or was found by name inside WSL
    cliLaunchMode Mode;
    managedExecutableSource Source = managedExecutableSource::Discovered;
    bool Verified = false; // false for a tool that was not found, and for one that the developer environment names
};

managedExecutable resolveManagedCLIExecutable(Context const&, ToolLauncher&, std::string_view cli);

// OpenCode comes with the desktop shell. If OPENCODE_DIR is set, the program must be in that folder.
managedExecutable resolveManagedOpenCodeExecutable(Context const&, ToolLauncher&);

// OpenCode's program for runs of the code agent: in OPENCODE_DIR, else in PATH.
Result<Path> resolveOpencodeBinary(Environment const&);

// The command of a managed tool. It doesn't get the bridge's internal secret. An empty folder means the bridge's own.
Result<Command> managedCLICommandIn(ToolLauncher const&, std::vector<std::string> arguments,
    EnvironmentAdditions const&, std::string_view folder, managedExecutable const&);

// The same as a line for a shell inside WSL; the program is a word that is already quoted.
std::string managedWSLCommandLine(cliLaunchMode const&, std::string_view folder, EnvironmentAdditions const&,
    std::string_view program, std::vector<std::string> const& arguments);

// The first text that is not blank, trimmed.
std::string firstManagedValue(std::initializer_list<std::string_view>);

} // namespace zelvik::launch
