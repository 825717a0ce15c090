// The tools by themselves, and with Zelvik as their MCP server as the README describes it.

#include "tool_fixture.h"

namespace zelvik {
namespace {

using ::testing::HasSubstr;

struct Tool {
    friend std::ostream& operator<<(std::ostream& out, Tool const& tool) { return out << tool.name; }

    std::string name;
    std::vector<std::string> turn;      // the arguments before the prompt
    std::vector<std::string> addServer; // the arguments before the server's command
    std::string allowServer;            // lets a turn use the server, as nobody can be asked
};

Tool const claude { "claude", { "-p" }, { "mcp", "add", "--scope", "user", "zelvik", "--" },
    "--allowedTools=mcp__zelvik" };
Tool const codex { "codex", { "exec", "--skip-git-repo-check" }, { "mcp", "add", "zelvik", "--" },
    R"(-cmcp_servers.zelvik.default_tools_approval_mode="approve")" };
Tool const openCode { "opencode", { "run" }, {}, {} };

class ToolAlone : public testing::RealTools, public ::testing::WithParamInterface<Tool> {
protected:
    Output runTurn(std::vector<std::string> const& optionsAndPrompt) const
    {
        auto arguments = GetParam().turn;
        arguments.insert(arguments.end(), optionsAndPrompt.begin(), optionsAndPrompt.end());
        return runTool(GetParam().name, std::move(arguments));
    }
};

class ToolWithZelvik : public ToolAlone { };

auto const nameOf = [](auto const& info) { return info.param.name; };
INSTANTIATE_TEST_SUITE_P(, ToolAlone, ::testing::Values(claude, codex, openCode), nameOf);
INSTANTIATE_TEST_SUITE_P(, ToolWithZelvik, ::testing::Values(claude, codex), nameOf);

TEST_P(ToolAlone, AnswersATurn)
{
    model.script({ testing::say("It needs descaling.") });
    auto const output = runTurn({ "Why is the kettle slow?" });
    EXPECT_EQ(output.exit.status, 0) << output.err;
    EXPECT_THAT(output.out, HasSubstr("It needs descaling."));
    ASSERT_EQ(model.requests().size(), 1u);
    EXPECT_THAT(model.requests()[0].input, HasSubstr("Why is the kettle slow?"));
}

TEST_P(ToolWithZelvik, SearchesTheWiki)
{
    startDaemon();
    auto add = GetParam().addServer;
    add.insert(add.end(), { ZELVIK_BRIDGE, "--mode", "stdio" });
    auto const added = runTool(GetParam().name, add);
    ASSERT_EQ(added.exit.status, 0) << added.err;

    model.script({ testing::callMcpTool("zelvik_search", { { "query", "tomatoes" } }), testing::say("See the rota.") });
    auto const output = runTurn({ GetParam().allowServer, "Search our wiki for tomatoes." });
    EXPECT_THAT(output.out, HasSubstr("See the rota.")) << output.err;
    ASSERT_EQ(model.requests().size(), 2u);
    EXPECT_THAT(model.requests()[1].toolResult, HasSubstr("Watering rota"));
}

} // namespace
} // namespace zelvik
