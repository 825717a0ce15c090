/*
 * Compares whole argument lists, once with both paths and once with a blank context path.
 */
#include "agentcli/codex_mcp_server.h"

#include <gmock/gmock.h>

namespace zelvik::agentcli {
namespace {

using ::testing::ElementsAre;

TEST(CodexMCPServer, IsConfiguredBeforeTheFirstSeparator)
{
    // Only the first "--" marks the place; the second is an ordinary argument and stays last. The
    // backslash and the blank in the path show the quoting.
    EXPECT_THAT(codexArgsWithEphemeralZelvikMCP({ "exec", "--", "a", "--" }, "/bin/bridge", R"(C:\a b)"),
        ElementsAre("exec", "-c", R"(mcp_servers.zelvik.command="/bin/bridge")", "-c",
            R"(mcp_servers.zelvik.args=["--mode","stdio","--mcp-context","C:\\a b"])", "-c",
            R"(mcp_servers.zelvik.default_tools_approval_mode="approve")", "-c", "tool_output_token_limit=50000", "--",
            "a", "--"));
    EXPECT_THAT(codexArgsWithEphemeralZelvikMCP({ "exec" }, "/bin/bridge", " "), ElementsAre("exec"));
}

} // namespace
} // namespace zelvik::agentcli
