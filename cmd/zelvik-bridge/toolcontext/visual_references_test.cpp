/*
 * Checks how the input's wording and the attachment list decide which images count as design
 * references. One test covers the wording alone, the other the ids taken from a request.
 */
#include "toolcontext/visual_references.h"

#include <gmock/gmock.h>

namespace zelvik::toolcontext {
namespace {

using ::testing::ElementsAre;

TEST(VisualReferences, AreWantedForADesignAndNotForAPlacement)
{
    // The file name contains a placement phrase that must not count, and the capital letter in the
    // heading checks that case is ignored.
    constexpr auto list = "\n\nAttached visual references for design analysis:\n- a.png (place the attached)";
    struct {
        std::string input;
        bool wanted;
    } const cases[] = {
        { "Make the page LOOK LIKE the attached screenshot", true },
        { "Embed the attached logo in the header, based on the brand", false },
        { "Write a page about tea", false },
        { std::string("Write a page about tea") + list, true },
        { std::string("Use this image as the header") + list, false },
    };
    for (auto const& [input, wanted] : cases)
        EXPECT_EQ(siteDesignReferenceInput(input), wanted) << input;
}

TEST(VisualReferences, AreTheNumbersOfTheAttachedImages)
{
    // The pdf, the second 7, the doubled prefix and the zero all drop out, which leaves 7 and 9 in
    // the order of attachment.
    airuntimeprotocol::ExecutionRequest request { .ResourceType = "site",
        .Input = "Match this",
        .Attachments = { { " file-7 ", "image" }, { "8", "pdf" }, { "9", "image" }, { "7", "image" },
            { "file-file-5", "image" }, { "0", "image" } } };
    EXPECT_THAT(managedVisualReferenceFileIDs(request), ElementsAre(7, 9));
    // The same input and images yield nothing for a resource other than a site.
    request.ResourceType = "design-system";
    EXPECT_THAT(managedVisualReferenceFileIDs(request), ElementsAre());
}

} // namespace
} // namespace zelvik::toolcontext
