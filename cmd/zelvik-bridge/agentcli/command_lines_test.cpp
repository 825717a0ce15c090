#include "agentcli/command_lines.h"

#include "base/text.h"

#include <gmock/gmock.h>

namespace zelvik::agentcli {
namespace {

using ::testing::ElementsAre;

// As in a shell, with blanks between the arguments. For those that hold one themselves, the tests use one word.
std::string line(Invocation const& invocation)
{
    return text::join(invocation.arguments, " ") + (invocation.input.empty() ? "" : " < " + invocation.input);
}

ToolTask task(std::string cli, std::string model = "", std::string text = "Mend")
{
    return { std::move(cli), std::move(model), std::move(text), "/bin/bridge" };
}

constexpr char zelvik[]
    = R"( --mcp-config {"mcpServers":{"zelvik":{"args":["--mode","stdio"],"command":"/bin/bridge","type":"stdio"}}})";

TEST(CommandLines, OfClaudeCode)
{
    std::string const isolation = R"( --setting-sources  --settings {"hooks":{},"disableAllHooks":true})"
                                  " --permission-mode default --strict-mcp-config";
    std::string const edit
        = R"( --permission-prompt-tool mcp__zelvik__request_permission --setting-sources  --add-dir . --settings )"
          R"({"hooks":{},"disableAllHooks":true,"env":{"CLAUDE_CODE_ADDITIONAL_DIRECTORIES_CLAUDE_MD":"1"},)"
          R"("permissions":{"ask":["Bash","Read"]}})"
          " --permission-mode default --strict-mcp-config"
        + std::string(zelvik);

    EXPECT_EQ(line(cliArgs(task("claude", "opus"))), "-p --model opus" + edit + " < Mend");
    EXPECT_EQ(line(cliRunInvocation(task("claude"), { "S", false })), "-p --session-id S" + edit + " < Mend");
    EXPECT_EQ(line(cliRunInvocation(task("claude"), { "S", true })), "-p --resume S" + edit + " < Mend");
    EXPECT_EQ(line(cliAskArgs(task("claude", "default"))), "-p" + isolation + " < Mend");
    EXPECT_EQ(line(cliCompleteArgs(task("claude"))), "-p" + isolation + " --tools  < Mend");
    EXPECT_EQ(
        line(cliChatInvocation(task("claude"), "high", true)), "-p" + isolation + " --tools  --effort high < Mend");
    EXPECT_EQ(line(cliChatInvocation(task("claude"), "high", false, { "S", true })),
        "-p --effort high --resume S" + isolation + zelvik + " --allowedTools mcp__zelvik < Mend");
}

TEST(CommandLines, OfCodex)
{
    EXPECT_EQ(line(cliArgs(task("codex", "m"))),
        R"(exec --model m --skip-git-repo-check --sandbox workspace-write -c approval_policy="never" -- - < Mend)");
    EXPECT_EQ(
        line(cliAskArgs(task("codex", " gpt-5-codex "))), "exec --skip-git-repo-check --sandbox read-only -- - < Mend");
    EXPECT_EQ(line(cliRunInvocation(task("codex"), {})),
        R"(exec --skip-git-repo-check --sandbox workspace-write -c approval_policy="never" --json -- - < Mend)");
    EXPECT_EQ(line(codexHostedArgs(task("codex"))),
        "--dangerously-bypass-approvals-and-sandbox exec --skip-git-repo-check -- - < Mend");

    EXPECT_EQ(line(cliRunInvocation(task("codex"), { "S", true })),
        R"(exec --sandbox workspace-write resume --skip-git-repo-check -c approval_policy="never" --json -- S - < Mend)");

    for (bool const completionMode : { false, true }) {
        EXPECT_EQ(line(cliChatInvocation(task("codex"), "high", completionMode)),
            R"(-a never exec --skip-git-repo-check --sandbox read-only -c approval_policy="never" --json )"
            R"(-c model_reasoning_effort="high" -- - < Mend)");
    }
    EXPECT_EQ(line(cliChatInvocation(task("codex"), "", false, { "S", true })),
        R"(-a never exec --sandbox read-only resume --skip-git-repo-check -c approval_policy="never" --json -- S - < Mend)");
}

TEST(CommandLines, OfTheOtherTools)
{
    EXPECT_EQ(line(cliArgs(task("cursor", "default"))), "-p --force --output-format text --model default Mend");
    EXPECT_EQ(line(cliAskArgs(task("cursor"))), "-p --output-format text Mend");
    EXPECT_EQ(line(cliRunInvocation(task("opencode", "a/b"), { "S", true })), "--pure run --model a/b Mend");
    EXPECT_EQ(line(cliArgs(task("other", "m"))), "Mend");
}

TEST(CommandLines, ATaskIsNeitherAnOptionNorACommand)
{
    EXPECT_EQ(cliArgs(task("claude", "", "/clear")).input, " /clear");
    EXPECT_EQ(cliArgs(task("cursor", "", "-f")).arguments.back(), " -f");
    EXPECT_EQ(cliArgs(task("cursor", "", "/usr is full")).arguments.back(), "/usr is full");
}

TEST(CommandLines, ATaskNamesNoFileThatClaudeCodeAdds)
{
    struct {
        char const* text;
        char const* prompt;
    } const cases[] = {
        { "@~/key", "@\u2060~/key" },
        { "See @~/key\n@\"a b\"", "See @\u2060~/key\n@\u2060\"a b\"" },
        { "见。@key", "见。@\u2060key" },
        { "anna@example.com (@Override) +@x @@x", "anna@example.com (@Override) +@x @\u2060@x" },
    };
    for (auto const& [text, prompt] : cases) {
        EXPECT_EQ(cliArgs(task("claude", "", text)).input, prompt);
        EXPECT_EQ(cliArgs(task("codex", "", text)).input, text);
    }
}

TEST(CommandLines, OptionsGoBeforeTheFirstSeparator)
{
    EXPECT_THAT(cliServiceTierArgs("codex", { "exec", "--", "a", "--" }, " FAST "),
        ElementsAre("exec", "-c", R"(service_tier="fast")", "--", "a", "--"));
    EXPECT_THAT(cliServiceTierArgs("codex", { "exec" }, "flex"), ElementsAre("exec"));
    EXPECT_THAT(cliServiceTierArgs("claude", { "-p" }, "fast"), ElementsAre("-p"));
    EXPECT_THAT(cliReasoningArgs("cursor", { "-p" }, "high"), ElementsAre("-p"));
}

TEST(CommandLines, NormalizesNames)
{
    EXPECT_EQ(normalizeCLI("  "), "claude");
    EXPECT_EQ(normalizeCLI(" CODEX "), "codex");
    EXPECT_EQ(normalizeRunMode(" Ask"), "ask");
    EXPECT_EQ(normalizeRunMode("readonly"), "edit");
}

} // namespace
} // namespace zelvik::agentcli
