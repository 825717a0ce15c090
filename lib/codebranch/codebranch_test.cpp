/*
 * Checks how task texts become slugs and branch names, and which names count as protected whatever
 * their case and surrounding spaces.
 */
#include "lib/codebranch/codebranch.h"

#include <gmock/gmock.h>

namespace zelvik::codebranch {
namespace {

TEST(CodeBranch, MakesASlugOfATask)
{
    // In the third case, 31 letters and a hyphen fill the limit of 32; trimming the hyphen leaves
    // 31.
    std::pair<std::string, char const*> const cases[] = {
        { " Add dark mode! ", "add-dark-mode" },
        { "Add dark mode to the Settings page!", "add-dark-mode-to-the-settings-pa" },
        { std::string(31, 'x') + " y", "xxxxxxxxxxxxxxxxxxxxxxxxxxxxxxx" },
        { "...", "task" },
        { "Ж", "task" },
    };
    for (auto const& [task, slug] : cases)
        EXPECT_EQ(Slug(task), slug);
}

TEST(CodeBranch, DerivesABranchName)
{
    auto const name = deriveBranchName("Add it", 7).value();
    EXPECT_THAT(name, ::testing::MatchesRegex("zelvik-agent/add-it-7-[0-9a-f-]+"));
    // A UUID is 36 characters long as text, which the pattern alone does not check.
    EXPECT_EQ(name.size(), std::string_view("zelvik-agent/add-it-7-").size() + 36);
}

TEST(CodeBranch, ProtectsTheMainBranches)
{
    for (auto const* name : { "Main", " MASTER ", "trunk", "develop", "prod", "Production" })
        EXPECT_TRUE(isProtectedBranch(name)) << name;
    for (auto const* name : { "main2", "release", "" })
        EXPECT_FALSE(isProtectedBranch(name)) << name;
}

} // namespace
} // namespace zelvik::codebranch
