#include "testing/sample_workspace.h"

#include "base/time_text.h"
#include "lib/documents/body_text.h"

#include <gtest/gtest.h>
#include <set>

namespace zelvik::testing {
namespace {

TEST(SampleWorkspace, IsWhole)
{
    auto const workspace = readSampleWorkspace(ZELVIK_SAMPLE_WORKSPACE);
    ASSERT_TRUE(workspace) << workspace.error().text();
    EXPECT_GE(workspace->documents.size(), 30u);
    std::set<std::uint64_t> numbers;
    for (auto const& document : workspace->documents) {
        EXPECT_TRUE(numbers.insert(document.ID).second) << document.Slug << " shares its number";
        EXPECT_TRUE(document.DocumentSpaceID) << document.Slug;
        EXPECT_FALSE(document.Title.empty() || document.Summary.empty()) << document.Slug;
        EXPECT_FALSE(flattenBodyText(document.Body).empty()) << document.Slug;
        auto const created = parseRfc3339(document.CreatedAt);
        auto const updated = parseRfc3339(document.UpdatedAt);
        EXPECT_TRUE(created && updated && *created <= *updated) << document.Slug;
    }
    numbers.clear();
    for (auto const& skill : workspace->skills) {
        EXPECT_TRUE(numbers.insert(skill.ID).second) << skill.Key << " shares its number";
        EXPECT_TRUE(skill.Deleted || !(skill.Name.empty() || skill.Description.empty() || skill.Body.empty()))
            << skill.Key;
    }
    EXPECT_TRUE(json::decode<json::Object>(workspace->permissionRuleset.Body));
    for (auto const* const tools : { &workspace->tools, &workspace->builderTools }) {
        for (auto const& tool : *tools)
            EXPECT_FALSE(tool.definition.textAt("name").empty());
    }
}

} // namespace
} // namespace zelvik::testing
