/*
 * Checks the text of the assembled system message against a small wiki in the cache, mostly by
 * comparing it as a whole, so that order, blank lines and cuts all count. The tests go through
 * assembleMessages as a chat turn does, from the JSON text of the messages on. The last one calls
 * the section builder directly, because its limits depend on exact sizes.
 */
#include "chat/grounding.h"

#include "base/text.h"
#include "chat/prompts.h"
#include "chat/test_chat.h"

namespace zelvik::chat {
namespace {

using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

class Grounded : public testing::TestChat {
protected:
    AssembledMessages assemble(std::string messages, bool useTools = false, bool disableGrounding = false)
    {
        // An empty text stands for a request without messages and gives an empty list, not an
        // error.
        return chat.grounding().assembleMessages(
            context, extractMessages({ std::move(messages) }).value(), useTools, disableGrounding);
    }
    static std::string contentOf(json::Raw const& message)
    {
        // Copied into a string at once, because the decoded value lives only until the end of this
        // statement.
        return std::string(json::decode(message.text)->textAt("content"));
    }
    static std::string systemText(AssembledMessages const& assembled) { return contentOf(assembled.messages.at(0)); }

    // The blanks around the word show that the search uses the trimmed text while the message
    // itself keeps them.
    std::string const question = R"([{"role":"user","content":" kettle "}])";
    std::string const prompt { builtInPrompt };
};

TEST_F(Grounded, TheSyncedPromptReplacesTheBuiltInOneUnlessItIsBlank)
{
    EXPECT_EQ(systemText(assemble("")), prompt);
    // A blank and a line break: the row exists, but it must count as not synced.
    run("INSERT INTO system_prompt_cache (id, body, version, cached_at) VALUES (1, ' \n', 1, '')");
    EXPECT_EQ(chat.grounding().resolveLocalChatBase(), prompt);
    run("UPDATE system_prompt_cache SET body = ' Be brief. '");
    EXPECT_EQ(chat.grounding().resolveLocalChatBase(), " Be brief. ");
}

TEST_F(Grounded, ClientSystemTextsAreFoldedInAndOtherMessagesStayRaw)
{
    // Roles are compared exactly, so "System" stays with the other messages, as does 7, which has
    // no role at all. The list and the blank text are system messages without usable text and
    // vanish.
    auto const assembled = assemble(R"([{"role":"system","content":"one "}, {"role":"System", "x":1.50}, 7,
        {"role":"system","content":[{"text":"list"}]}, {"role":"system","content":" "}, {"role":"system","content":"two"}])",
        true);
    EXPECT_EQ(systemText(assembled), fmt::format("{}\n\n{}\n\none \n\ntwo", prompt, toolGuide));
    // The texts must be identical to the input: encoding them anew could lose the blank after the
    // comma or turn 1.50 into 1.5.
    EXPECT_THAT(std::span(assembled.messages).subspan(1),
        ElementsAre(json::Raw { R"({"role":"System", "x":1.50})" }, json::Raw { "7" }));
}

TEST_F(Grounded, AModelWithoutToolsGetsTheOverviewAndTheStartOfEachHit)
{
    // 7 characters and 1500 times "é" make 1507 characters but 3007 bytes. The excerpt is cut to
    // 1200 characters, 1197 and three dots, and its 2390 bytes stay within the full budget.
    std::string body = "kettle ";
    for (int i = 0; i < 1500; ++i)
        body += "é";
    // "Tea" doesn't match the question, so it appears among the recent documents but not among the
    // hits. The third document belongs to tenant 2 and must not appear anywhere.
    add({ { 1, "Kettle", body }, { 2, "Tea", "Green.", { .updated = "2026-04-01T00:00:00Z" } },
        { 3, "Another tenant's kettle", "kettle", { .tenant = 2 } } });
    run("INSERT INTO spaces (id, tenant_id, name, slug, cached_at) VALUES (4, 1, 'Home', '', ''), (5, 1, 'Garden', '', "
        "'')");

    auto const assembled = assemble(question);
    EXPECT_EQ(systemText(assembled),
        fmt::format("{}\n\nThe user's wiki at a glance:\nSpaces: Garden (id 5), Home (id 4).\n"
                    "Most recently updated documents:\n- [Tea](/documents/2)\n- [Kettle](/documents/1)\n\n"
                    "{}\n## Kettle (/documents/1)\n{}...",
            prompt, searchHitsHeader, text::firstCharacters(body, 1197)));
    EXPECT_EQ(contentOf(assembled.messages.back()), " kettle ");
    EXPECT_EQ(groundingSourcesFrame(assembled.sources),
        "event: grounding_sources\n"
        R"(data: {"sources":[{"ID":1,"Title":"Kettle","Route":"/documents/1","Reason":"wiki search"}]})"
        "\n\n");
}

TEST_F(Grounded, AModelWithToolsGetsSnippetsOnly)
{
    // "ending" stands behind a hundred words, out of the snippet's reach but well inside the first
    // 1200 characters.
    auto const body = "kettle " + text::join(std::vector<std::string>(100, "word"), " ") + " ending";
    add({ { 1, "Kettle", body } });
    EXPECT_THAT(systemText(assemble(question, false)), HasSubstr("ending"));
    EXPECT_THAT(systemText(assemble(question, true)), AllOf(HasSubstr("## Kettle"), Not(HasSubstr("ending"))));
}

TEST_F(Grounded, OnlyThePlainTextOfTheLastUserMessageIsSearchedFor)
{
    add({ { 1, "Kettle", "kettle" } });
    // The last user message has a list as content, so there is nothing to search for. Neither the
    // older user message nor the assistant's text takes its place.
    auto const assembled
        = assemble(R"([{"role":"user","content":"kettle"},{"role":"user","content":[{"text":"kettle"}]},
        {"role":"assistant","content":"kettle"}])");
    EXPECT_THAT(assembled.sources, IsEmpty());
    EXPECT_THAT(systemText(assembled), EndsWith("- [Kettle](/documents/1)"));
}

TEST_F(Grounded, TheRequestOrTheSettingsCanSwitchGroundingOff)
{
    add({ { 1, "Kettle", "kettle" } });
    // Either switch is enough alone, and it removes the overview as well as the hits.
    EXPECT_EQ(systemText(assemble(question, false, true)), prompt);
    configure([](Config& settings) { settings.disable_grounding = true; });
    EXPECT_EQ(systemText(assemble(question)), prompt);
}

TEST_F(Grounded, AFailedSearchLeavesTheOverview)
{
    add({ { 1, "Kettle", "kettle" } });
    // Breaks the search but not the listing of recent documents, which must still be there.
    run("DROP TABLE docs_fts");
    EXPECT_THAT(systemText(assemble(question)), EndsWith("- [Kettle](/documents/1)"));
    EXPECT_THAT(log.take(), ElementsAre(HasSubstr("[local-llm] grounding search failed: ")));
}

TEST(SearchHits, TheBudgetCountsBytesAndTheCutCountsCharacters)
{
    std::string const first = "\n## A (/documents/1)\naaa\n";
    // 190 is the size of searchHitsHeader in bytes. The first section has 25, so `used` is 215,
    // the budget at which it just fits.
    auto const used = 190 + first.size();
    auto const sections = [](std::size_t budget) {
        return buildGroundingSystemContent({ { 1, "A", "aaa" }, { 2, "ééé", "bbb" }, { 3, "C", "" } }, budget)
            .substr(190);
    };
    EXPECT_EQ(sections(100), "");
    EXPECT_EQ(sections(used), first);
    // Three characters leave no room for dots; nine, in the next case, give six of the section and
    // three dots.
    EXPECT_EQ(sections(used + 3), first + "\n##");
    EXPECT_EQ(sections(used + 9), first + "\n## éé...");
    // The section has 30 bytes and exceeds the remaining 27, yet its 27 characters survive the cut
    // whole. It still counts as the last one, so document 3 is left out.
    EXPECT_EQ(sections(used + 27), first + "\n## ééé (/documents/2)\nbbb\n") << "27 characters in 30 bytes";
}

} // namespace
} // namespace zelvik::chat
