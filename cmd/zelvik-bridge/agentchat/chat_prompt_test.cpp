/*
 * Pins the exact prompt texts, their diagnostics and the log line made from them. The fixture
 * supplies the context, the database and the grounding. The first test renders one conversation
 * with and without wiki context, so that the two results can be compared byte by byte. The others
 * cover the prompt of a resumed session and the way the log line sorts skills.
 */
#include "agentchat/prompt_diagnostics.h"
#include "agentchat/test_agentchat.h"
#include "toolcontext/instructions.h"

namespace zelvik::agentchat {
namespace {

using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::StartsWith;

using ChatPrompt = testing::TestAgentChat;

TEST_F(ChatPrompt, HoldsTheWholeConversation)
{
    run("INSERT INTO system_prompt_cache (id, body, version, cached_at) VALUES (1, 'You are Zelvik.', 1, '')");
    // Covers the odd inputs at once: padding around contents and roles, capitals in a role, a role
    // that is neither system, user nor assistant, and two blank messages that must vanish.
    std::vector<runs::codeAgentChatMessage> const messages { { "system", " The page is open. " }, { "user", " \n" },
        { "tool", "First" }, { "ASSISTANT ", "Done" }, { "user", "Where is the kettle?" }, { "assistant", "" } };
    auto const plain = renderCLIChatPromptWithDiagnostics(context, chat.grounding(), messages, true);
    EXPECT_EQ(plain.text,
        "You are Zelvik.\n\nConversation so far:\n\nContext: The page is open.\n\nUser: First\n\nAssistant: Done\n\n"
        "User: Where is the kettle?\n\nRespond to the most recent user message above.\n");
    auto const& sizes = plain.diagnostics;
    // User bytes are 5 for "First" and 20 for the question. The transcript adds labels and blank
    // lines: 28 + 13 + 17 + 28 = 86. Four of the six messages are not blank.
    EXPECT_EQ(fmt::format("{} {} {} {} {} {} {} {} {}", sizes.MessageCount, sizes.IncludedMessages, sizes.UserBytes,
                  sizes.AssistantBytes, sizes.SystemBytes, sizes.IdentityBytes, sizes.GroundingBytes,
                  sizes.TranscriptBytes, sizes.PromptBytes),
        fmt::format("6 4 25 4 17 15 0 86 {}", plain.text.size()));

    // Grounding is enabled here, but a conversation of blank messages gives it nothing to search
    // for, and no conversation heading appears.
    EXPECT_EQ(renderCLIChatPromptWithDiagnostics(context, chat.grounding(), { { "user", "" } }, false).text,
        "You are Zelvik.\n\nRespond to the most recent user message above.\n");

    add({ { 5, "Kettle", "It is red." } });
    auto const grounded = renderCLIChatPromptWithDiagnostics(context, chat.grounding(), messages, false);
    EXPECT_THAT(grounded.text,
        StartsWith("You are Zelvik.\n\nRelevant wiki context retrieved from Zelvik before this CLI turn:\n\n"));
    EXPECT_THAT(grounded.text,
        HasSubstr("It is red.\n\nFor recent/latest/last document questions, use the first item in the most-recently "
                  "updated documents list unless the user asks for a different scope.\n\nConversation so far:\n\n"));
    // The grounded prompt differs from the plain one by the wiki section and the two line breaks
    // that end it.
    EXPECT_EQ(grounded.text.size(), plain.text.size() + grounded.diagnostics.GroundingBytes + 2);
}

TEST_F(ChatPrompt, AResumedSessionGetsTheNewMessageOnly)
{
    // The last entry is a tool's, so the search must pass over it and still accept " User" with
    // its leading space.
    runs::codeAgentChatRequest request { .Messages = { { "user", "One" }, { " User", " Two\n" }, { "tool", "x" } } };
    EXPECT_EQ(cliChatResumePrompt(request), "Two");
    // A feature by itself doesn't make builder work. Once a site is set too, the same message
    // comes wrapped in instructions.
    request.Feature = "site";
    EXPECT_EQ(cliChatResumePrompt(request), "Two") << "no site is open";
    request.SiteID = 4;
    EXPECT_THAT(
        cliChatResumePrompt(request), StartsWith("Continue with the existing Zelvik context from this session."));
    EXPECT_THAT(cliChatResumePrompt(request),
        EndsWith(fmt::format("\n\n{}\n\nUser request:\nTwo", toolcontext::localBuilderInstruction("site"))));
}

TEST_F(ChatPrompt, ItsLogLineTellsHowSkillsReachTheTool)
{
    // Each skill has a body of 5 bytes and version 2, so the byte totals below are five times the
    // counts.
    auto const skill = [](std::uint64_t id, std::string key, std::string name) {
        return std::make_shared<skills::cachedSkill const>(skills::cachedSkill { .ID = id,
            .Key = std::move(key),
            .Name = std::move(name),
            .Body = "12345",
            .Version = 2,
            .ContentHash = "h" });
    };
    // The entry for "a" agrees with its skill. The one for "b" differs from it in a number, and
    // "c" has no entry, so both count as delivered over MCP.
    auto const line = formatCLIChatPromptDiagnostics("codex", "7", {},
        { skill(1, "a", "House \"style\""), skill(2, "b", ""), skill(3, "c", "") },
        { { "a", { 2, 1, "h" } }, { "b", { 1, 2, "h" } } });
    EXPECT_THAT(line, StartsWith("cli=codex conversation=7 transport=stdin prompt_bytes=0 "));
    // Three skills give 15 bytes, split into 10 over MCP and 5 managed by the tool. Quotes in a
    // name are escaped, and a skill without a name is listed by its key.
    EXPECT_THAT(line,
        EndsWith(
            R"(always_on_total_count=3 always_on_total_body_bytes=15 always_on_total_names=["House \"style\"" "b" "c"] )"
            R"(mcp_always_on_count=2 mcp_always_on_body_bytes=10 mcp_always_on_names=["b" "c"] )"
            R"(cli_managed_always_on_count=1 cli_managed_always_on_body_bytes=5 )"
            R"(cli_managed_always_on_names=["House \"style\""] skills_in_process_prompt=false)"));
}

} // namespace
} // namespace zelvik::agentchat
