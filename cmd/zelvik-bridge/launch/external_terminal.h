// Terminal windows outside the pages. They belong to the user once they are open: the bridge neither waits for them nor
// ends them.
#pragma once

#include "launch/tool_launcher.h"

namespace zelvik::launch {

// Starts a program, first in the list, with its arguments. A folder inside WSL is not used.
Result<> launchExternal(Environment const&, std::vector<std::string> const& command, std::string_view folder);

// Opens a window that runs the tool's sign-in command.
Result<> openExternalTerminal(ToolLauncher const&, cliLaunchMode const&, std::string_view cli, std::string_view folder);

// The same command for either kind of shell.
struct TerminalCommand {
    std::string posix;
    std::string powershell;
};

// Opens a window that runs the command where a tool runs: on this computer or inside WSL.
Result<> openTerminalWindow(Environment const&, cliLaunchMode const&, TerminalCommand const&, std::string_view folder);

// The folder for a program on this computer, or for one inside WSL. Each is empty for a folder of the other kind.
std::string windowsChildWorkdir(std::string_view folder);
std::string wslTerminalCwd(std::string_view folder);

// The environment without the WSL settings, and with a TERM.
std::vector<std::string> wslCleanEnv(Environment const&);

} // namespace zelvik::launch
