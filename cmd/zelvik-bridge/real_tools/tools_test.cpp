// The tools by themselves, and with Zelvik as their MCP server as the README describes it.

#include "tool_fixture.h"

namespace zelvik {
namespace {

using ::testing::HasSubstr;

struct Tool {
    std::string name;
    std::vector<std::string> turn;      // the arguments before the prompt: nobody can be asked for an approval
    std::vector<std::string> addServer; // the arguments before the server's command

    friend std::ostream& operator<<(std::ostream& out, Tool const& tool) { return out << tool.name; }
};

Tool const claude { "claude", { "-p", "--dangerously-skip-permissions" },
    { "mcp", "add", "--scope", "user", "zelvik", "--" } };
Tool const codex { "codex", { "exec", "--skip-git-repo-check", "--dangerously-bypass-approvals-and-sandbox" },
    { "mcp", "add", "zelvik", "--" } };
Tool const openCode { "opencode", { "run" }, {} };

class ToolAlone : public testing::RealTools, public ::testing::WithParamInterface<Tool> {
protected:
    Output runTurn(std::string const& prompt) const
    {
        auto arguments = GetParam().turn;
        arguments.push_back(prompt);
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
    auto const output = runTurn("Why is the kettle slow?");
    EXPECT_EQ(output.exit.status, 0) << output.err;
    EXPECT_THAT(output.out, HasSubstr("It needs descaling."));
    ASSERT_EQ(model.requests().size(), 1u);
    EXPECT_THAT(model.requests()[0].input, HasSubstr("Why is the kettle slow?"));
}

TEST_P(ToolAlone, RunsCommandsAndWritesFiles)
{
    replaceFile(project / "notes.txt", "two kettles", Access::Private).value();
    model.script({ testing::runCommand("cat notes.txt"), testing::writeFile(project / "list.txt", "kettle\ntoaster\n"),
        testing::say("Done.") });
    auto const output = runTurn("List what is broken.");
    EXPECT_THAT(output.out, HasSubstr("Done.")) << output.err;
    ASSERT_EQ(model.requests().size(), 3u);
    EXPECT_THAT(model.requests()[1].toolResult, HasSubstr("two kettles"));
    EXPECT_EQ(readFile(project / "list.txt").value_or(model.requests()[2].toolResult), "kettle\ntoaster\n");
}

TEST_P(ToolWithZelvik, SearchesTheWiki)
{
    startDaemon();
    auto add = GetParam().addServer;
    add.insert(add.end(), { ZELVIK_BRIDGE, "--mode", "stdio" });
    auto const added = runTool(GetParam().name, add);
    ASSERT_EQ(added.exit.status, 0) << added.err;

    model.script({ testing::callMcpTool("zelvik_search", { { "query", "tomatoes" } }), testing::say("See the rota.") });
    auto const output = runTurn("Search our wiki for tomatoes.");
    EXPECT_THAT(output.out, HasSubstr("See the rota.")) << output.err;
    ASSERT_EQ(model.requests().size(), 2u);
    EXPECT_THAT(model.requests()[1].toolResult, HasSubstr("Watering rota"));
}

// Claude Code refuses all tools for one null, and cuts long instructions.
TEST_P(ToolWithZelvik, KnowsEveryToolAndSkill)
{
    cloud.service.change([](testing::Workspace& workspace) {
        workspace.toolCatalog = { .Body = R"([{"name":"tide","inputSchema":{"type":"object","required":null}},
                {"name":"moon","inputSchema":{"type":"object"},"outputSchema":{"type":"object"},"title":"Moon","own":1,
                "icons":[{"src":"https://a.example/moon.png","mimeType":"image/png","sizes":["48x48"],"theme":"dark"}],
                "execution":{"taskSupport":"forbidden"},"_meta":{"a":1}}])",
            .Version = 2 };
        for (auto const* const key : { "first", "second" })
            workspace.skills.push_back({ .ID = workspace.skills.size() + 100,
                .Key = key,
                .Body = std::string(2000, 'x'),
                .Activation = "always_on" });
    });
    startDaemon();
    ASSERT_TRUE(waitUntil([&] {
        return send("POST", "/mcp/messages", R"({"jsonrpc":"2.0","id":1,"method":"tools/list"})")
            .value()
            .body.contains("tide");
    }));
    auto add = GetParam().addServer;
    add.insert(add.end(), { ZELVIK_BRIDGE, "--mode", "stdio" });
    ASSERT_EQ(runTool(GetParam().name, add).exit.status, 0);

    model.script({ testing::say("Done.") });
    auto const output = runTurn("Look around.");
    ASSERT_EQ(model.requests().size(), 1u) << output.err;
    for (auto const* const tool : { "tide", "moon", "zelvik_search", "load_skill" })
        EXPECT_THAT(model.requests()[0].tools, ::testing::Contains(::testing::EndsWith(tool)));
    EXPECT_THAT(json::encode(model.requests()[0].body), HasSubstr("with the tool load_skill:"));
}

} // namespace
} // namespace zelvik
