/*
 * Adds configuration overrides to the arguments of a Codex call, so that the server is set up for
 * this call alone.
 */
#include "agentcli/codex_mcp_server.h"

#include "agentcli/command_lines.h"
#include "base/text.h"
#include "toolcontext/process_context.h"

#include <fmt/core.h>

namespace zelvik::agentcli {

std::vector<std::string> codexArgsWithEphemeralZelvikMCP(
    std::vector<std::string> arguments, std::string_view bridgePath, std::string_view contextPath)
{
    if (text::isBlank(bridgePath) || text::isBlank(contextPath))
        return arguments;
    // Codex reads each value after -c as TOML, so the paths are quoted and escaped: C:\a b becomes
    // "C:\\a b". The options go before the first "--", since what follows it is no longer read as
    // options.
    return insertCLIArgsBeforeSeparator(std::move(arguments),
        {
            "-c",
            "mcp_servers.zelvik.command=" + text::quote(bridgePath),
            "-c",
            fmt::format(R"(mcp_servers.zelvik.args=["--mode","stdio","--mcp-context",{}])", text::quote(contextPath)),
            "-c",
            R"(mcp_servers.zelvik.default_tools_approval_mode="approve")",
            "-c",
            fmt::format("tool_output_token_limit={}", toolcontext::codexToolOutputTokens),
        });
}

} // namespace zelvik::agentcli
