// How a missing coding tool is installed.
#pragma once

#include "launch/tool_launcher.h"

namespace zelvik::codeagent {

// What the user has to do when the bridge can't install the tool by itself.
struct setupInstallAction {
    std::string action;
    std::string url;
    std::string label;
    std::string message;
};

struct InstallCommand {
    std::string shown;
    Command command;
};

// Where the tool is or would be installed: inside WSL, or on this computer.
launch::cliLaunchMode installEnvMode(Context const&, launch::ToolLauncher&, std::string_view cli);

using InstallStep = std::variant<InstallCommand, setupInstallAction>;
InstallStep cliInstallCommand(launch::ToolLauncher const&, launch::cliLaunchMode const&, std::string_view cli);

// Opens the address in the user's default browser.
Result<> openExternalURL(launch::Environment const&, std::string_view url);

} // namespace zelvik::codeagent
