/*
 * Checks which profiles and features select which instruction, and that the site text's example
 * can be decoded.
 */
#include "toolcontext/instructions.h"

#include "base/json.h"

#include <gmock/gmock.h>

namespace zelvik::toolcontext {
namespace {

TEST(Instructions, OnlyGeneralAndDocumentProfilesGetTheKnowledgeInstruction)
{
    for (char const* profile : { "general", "chat:general", " document ", " chat:document" })
        EXPECT_THAT(localRuntimeToolInstruction(profile), ::testing::HasSubstr("zelvik_search")) << profile;
    // Case matters, and a space after the prefix isn't trimmed.
    for (char const* profile : { "", "chat:", "site", "General", "chat: general" })
        EXPECT_EQ(localRuntimeToolInstruction(profile), "") << profile;
}

TEST(Instructions, TheSiteInstructionIsOneParagraphWithAValidExample)
{
    auto const site = localBuilderInstruction("site");
    EXPECT_EQ(site.find('\n'), site.npos);
    // The instruction goes on after the example, so decodeFirst reads the array and ignores the
    // rest.
    auto const operations = json::decodeFirst<json::Array>(site.substr(site.find(R"([{"op")"))).value();
    // Insert, remove and wrap, in that order.
    ASSERT_EQ(operations.size(), 3u);
    EXPECT_EQ(operations[2].textAt("op"), "wrap");
    EXPECT_THAT(localBuilderInstruction("design"), ::testing::StartsWith("Use the available Zelvik design tools"));
}

} // namespace
} // namespace zelvik::toolcontext
