// Gives one Codex call the bridge as its MCP server "zelvik".
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace zelvik::agentcli {

// Both paths are as Codex sees them. The context file tells the bridge which conversation it serves. Without one of the
// paths the arguments stay as they are.
std::vector<std::string> codexArgsWithEphemeralZelvikMCP(
    std::vector<std::string> arguments, std::string_view bridgePath, std::string_view contextPath);

} // namespace zelvik::agentcli
