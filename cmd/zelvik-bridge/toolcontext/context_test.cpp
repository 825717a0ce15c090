/*
 * Checks how tool IDs are read and written, which environment entries a builder chat yields, and
 * how the one-time context file passes its values on. The file tests write real files to a
 * temporary home and apply them to the test's own environment.
 */
#include "platform/system.h"
#include "testing/temporary_home.h"
#include "toolcontext/process_context.h"

#include <gmock/gmock.h>

namespace zelvik::toolcontext {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

TEST(ToolContext, ReadsIdsLeniently)
{
    // Order is kept, the second 7 is dropped, and so are the invalid entries. The last one is
    // 2^64, one more than 64 bits can hold.
    EXPECT_THAT(parseLocalToolIDs(" 7,3,7,x,0,-1,18446744073709551616"), ElementsAre(7, 3));
    // Writing drops 0 but, unlike reading, keeps duplicates.
    EXPECT_EQ(encodeLocalToolIDs({ 7, 0, 3, 3 }), "7,3,3");
}

TEST(ToolContext, IsSetOnlyForBuilderChats)
{
    codeAgentChatRequest const site {
        .ConversationID = " 12 ", .Feature = "site", .SiteID = 5, .VisualReferenceFileIDs = { 9 }
    };
    EXPECT_THAT(localBuilderContextEnv({ "n" }, site),
        ElementsAre("ZELVIK_TOOL_FEATURE=site", "ZELVIK_CONVERSATION_ID=12", "ZELVIK_TOOL_SITE_ID=5",
            "ZELVIK_TOOL_DESIGN_SYSTEM_ID=0", "ZELVIK_TOOL_NONCE=n", "ZELVIK_TOOL_VISUAL_REFERENCE_FILE_IDS=9"));
    // Without a nonce there are no entries at all, even for a complete site chat.
    EXPECT_THAT(localBuilderContextEnv({ "" }, site), IsEmpty());
    // A design system's ID doesn't stand in for the site's, and this chat has no conversation ID
    // either.
    EXPECT_THAT(localBuilderContextEnv({ "n" }, { .Feature = "site", .DesignSystemID = 5 }), IsEmpty());
    EXPECT_EQ(newLocalToolNonce().text.size(), 48u);
}

// Each test runs in its own process, so it may change the environment.
TEST(ProcessContext, IsAppliedOnceAndDeleted)
{
    testing::TemporaryHome const home;
    // The request's empty feature must replace this value rather than leave it in place.
    ASSERT_TRUE(setEnvironment("ZELVIK_TOOL_FEATURE", "inherited"));
    codeAgentChatRequest const request { .Feature = "", .SiteID = 4, .VisualReferenceFileIDs = { 1, 2 } };
    auto const file = writeMCPProcessContext(home.path(), newMCPProcessContext("77", request, { "nonce" }));
    ASSERT_TRUE(file);
    // The file holds the internal secret, so only its owner may read or write it.
    EXPECT_EQ(std::filesystem::status(file->path()).permissions(), std::filesystem::perms(0600));

    ASSERT_TRUE(applyMCPProcessContext(file->path()));
    EXPECT_FALSE(std::filesystem::exists(file->path()));
    EXPECT_EQ(environment("ZELVIK_TOOL_FEATURE"), "");
    EXPECT_EQ(environment("ZELVIK_CONVERSATION_ID"), "77");
    EXPECT_EQ(environment("ZELVIK_TOOL_SITE_ID"), "4");
    EXPECT_EQ(environment("ZELVIK_TOOL_DESIGN_SYSTEM_ID"), "0");
    EXPECT_EQ(environment("ZELVIK_TOOL_VISUAL_REFERENCE_FILE_IDS"), "1,2");
    EXPECT_EQ(environment("ZELVIK_INTERNAL_SECRET").size(), 64u);
}

TEST(ProcessContext, KeepsARejectedFile)
{
    testing::TemporaryHome const home;
    auto const path = home / "context.json";
    // Left without its closing brace, so that the cases can pad it with spaces to an exact size.
    std::string const secret = R"({"internal_secret":"s","feature":"")";
    // The third content is valid JSON of 16385 bytes, brace included, so its size alone causes the
    // rejection.
    struct {
        std::string content;
        char const* message;
    } const cases[] = {
        { "{}", "MCP process context is missing the internal secret" },
        { "[]", "expected an object" },
        { secret + std::string(16385 - secret.size() - 1, ' ') + "}", "MCP process context is too large" },
    };
    for (auto const& [content, message] : cases) {
        ASSERT_TRUE(replaceFile(path, content, Access::Private));
        EXPECT_EQ(applyMCPProcessContext(path).error().text(), message);
        EXPECT_TRUE(std::filesystem::exists(path));
    }
    ASSERT_TRUE(replaceFile(path, secret + std::string(16384 - secret.size() - 1, ' ') + "}", Access::Private));
    EXPECT_TRUE(applyMCPProcessContext(path)) << "the limit itself is allowed";
    EXPECT_TRUE(applyMCPProcessContext("")) << "an empty path does nothing";
    // The successful call above deleted the file.
    EXPECT_TRUE(applyMCPProcessContext(path).error().is(Cause::NotFound));
}

TEST(ProcessContext, IsNeverWrittenWithoutASecret)
{
    testing::TemporaryHome const home;
    // A default context has an empty secret.
    EXPECT_FALSE(writeMCPProcessContext(home.path(), {}));
    EXPECT_TRUE(std::filesystem::is_empty(home.path()));
}

} // namespace
} // namespace zelvik::toolcontext
