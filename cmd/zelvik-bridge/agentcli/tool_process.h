// Runs a coding tool once, to its end.
#pragma once

#include "agentcli/command_lines.h"
#include "launch/tool_launcher.h"

#include <functional>

namespace zelvik::agentcli {

struct ToolProcess {
    std::string cli;
    Invocation invocation;
    std::string folder;
    std::vector<std::string> environment; // "NAME=value", in addition to what every tool gets
    bool usesPseudoConsole = true;        // for a tool inside WSL without input
};

// Calls onLine for each line of either stream, with its line break; one at a time, but lines of the two streams may
// change places. When the context ends, the tool is killed. Nothing that it has started is left when this returns.
Result<> spawnCLITaskArgsEnvReader(
    Context const&, launch::ToolLauncher&, ToolProcess, std::function<void(std::string_view line)> const& onLine);

} // namespace zelvik::agentcli
