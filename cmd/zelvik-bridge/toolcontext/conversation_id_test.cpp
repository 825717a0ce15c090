/*
 * Pins down which ids count as cloud conversations and which source wins for a builder turn.
 */
#include "toolcontext/conversation_id.h"

#include <gtest/gtest.h>

namespace zelvik::toolcontext {
namespace {

TEST(ConversationId, CloudIdsArePositiveNumbers)
{
    EXPECT_TRUE(isCloudConversationID(" 42 "));
    // The last id is 2^64, just too large for 64 bits.
    for (auto const* id : { "", "0", "-5", "+5", "4.2", "0x1f", "18446744073709551616" })
        EXPECT_FALSE(isCloudConversationID(id)) << id;
}

TEST(ConversationId, BuilderTurnsPreferTheArtifactRequest)
{
    // Logical id, the artifact request's conversation, expected result.
    std::tuple<char const*, std::uint64_t, char const*> const cases[] = {
        { "site:42", 7, "7" },
        { " chat:site:042 ", 0, "42" },
        { "042", 0, "042" },
        { "site:0", 0, "site:0" },
        { "site: 42", 0, "site: 42" },
        { " draft ", 0, "draft" },
    };
    for (auto const& [logical, ofArtifact, expected] : cases) {
        airuntimeprotocol::ExecutionRequest request { .LogicalConversationID = logical };
        // The artifact request is present in each case, so 0 tests its number, not its absence.
        request.ArtifactRequest = { .ConversationID = ofArtifact };
        EXPECT_EQ(managedBuilderConversationID(request), expected);
    }
}

} // namespace
} // namespace zelvik::toolcontext
