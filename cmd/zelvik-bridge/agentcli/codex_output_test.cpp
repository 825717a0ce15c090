#include "agentcli/codex_output.h"

#include <gtest/gtest.h>

namespace zelvik::agentcli {
namespace {

TEST(CodexOutput, NamesItsThreadAndItsProgress)
{
    struct {
        char const* line;
        char const* session;
        char const* progress;
    } const cases[] = {
        { R"( {"type":"thread.started","thread_id":"0199a213-81c0-7800-8aa1-bbab2a035a53"} )",
            "0199a213-81c0-7800-8aa1-bbab2a035a53", "" },
        { R"({"type":"thread.started","thread_id":"../../x"})", "", "" },
        { R"({"type":"turn.started"})", "", "Reviewing the request and current context..." },
        { R"({"type":"item.started","item":{"type":"mcp_tool_call","tool":"get_design_system"}})", "",
            "Inspecting the relevant Zelvik content..." },
        { R"({"type":"item.started","item":{"type":"mcp_tool_call","tool":"derive_site_image"}})", "",
            "Using Zelvik tools..." },
        { R"({"type":"item.started","item":{"type":"command_execution"}})", "", "Using local tools..." },
        { R"({"type":"item.started","item":{"type":"reasoning"}})", "", "" },
        { R"({"type":"item.completed","item":{"type":"command_execution"}})", "", "" },
        { "Reading prompt from stdin...", "", "" },
        { R"({"type":7})", "", "" },
    };
    for (auto const& [line, session, progress] : cases) {
        EXPECT_EQ(codexSessionIDFromJSONLine(line), session) << line;
        EXPECT_EQ(codexProgressFromJSONLine(line), progress) << line;
    }
}

} // namespace
} // namespace zelvik::agentcli
