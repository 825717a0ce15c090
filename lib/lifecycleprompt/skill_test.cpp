#include "lib/lifecycleprompt/skill.h"

#include "base/text.h"

#include <gtest/gtest.h>

namespace zelvik::lifecycleprompt {
namespace {

// "1\n2\n…"
std::string lines(int count)
{
    std::string text;
    for (int line = 1; line <= count; ++line)
        text += fmt::format("{}\n", line);
    return text;
}

std::string errorText(Result<> const& result)
{
    return result ? "" : result.error().text();
}

TEST(Skills, AreAppendedToTheInstructions)
{
    EXPECT_EQ(Instructions(" Base \n", {}), " Base \n");
    EXPECT_EQ(Instructions(" Base \n", { { .Name = " " } }), " Base \n");
    EXPECT_EQ(Instructions(" Base \n", { { .Name = " Tests ", .Body = "\nRun.\n\n" }, {}, { .Body = "Lint." } }),
        "Base\n\nROLE PROFILE SKILLS:\n## Tests\nRun.\n\nLint.");
}

TEST(Skills, AreCutAtTheirStart)
{
    auto const long1 = ClampSkills({ { .Name = "Long", .Body = lines(100) } });
    EXPECT_TRUE(long1.starts_with("## Long\n21\n")) << long1;
    EXPECT_TRUE(long1.ends_with("\n100"));

    auto const many = ClampSkills(std::vector<Skill>(10, { .Name = "Many", .Body = lines(40) }));
    EXPECT_EQ(text::split(many, '\n').size(), 300);
    EXPECT_TRUE(many.ends_with("\n40"));
}

TEST(Skills, MustFitIfTheyAreRequired)
{
    auto const skills = [](int count, int length) { return std::vector<Skill>(count, { 7, "Name", lines(length) }); };
    EXPECT_EQ(errorText(ValidateSkills(skills(1, 80))), "");
    EXPECT_EQ(errorText(ValidateSkills(skills(1, 81))),
        "required profile skill 7 exceeds the per-skill lifecycle prompt budget");
    EXPECT_EQ(lifecycleSkillLines(skills(4, 73)), 4 * 74 + 3);
    EXPECT_EQ(errorText(ValidateSkills(skills(4, 73))), "");
    EXPECT_EQ(errorText(ValidateSkills(skills(6, 60))), "required profile skills exceed the lifecycle prompt budget");
}

} // namespace
} // namespace zelvik::lifecycleprompt
