/*
 * Checks version comparison and extraction with tables of inputs, and prints the input that fails.
 */
#include "services/airuntime/tool_versions.h"

#include <gtest/gtest.h>

namespace zelvik::airuntime {
namespace {

TEST(ToolVersions, CompareAtThePrecisionOfTheTestedMaximum)
{
    std::tuple<char const*, char const*, bool> const cases[] = {
        { "1.18.5", "1.18", false },
        { "1.19.0", "1.18", true },
        { "codex-cli 0.100.0", "0.46.0", true },
        { "2.1", "2.1.0", false },
        { "1.2.3.9", "1.2.3.4", false },
        { "99999999999999999999999", "9", true },
        { "", "1", false },
        { "5", "latest", false },
    };
    for (auto const& [version, maximum, beyond] : cases)
        EXPECT_EQ(managedBeyondTestedMaximum({ .Version = version, .TestedMaximum = maximum }), beyond) << version;
}

TEST(ToolVersions, AreReadFromTheToolsOutput)
{
    // "(3)" is skipped since a word must start with a digit after any v's, while trailing commas
    // and brackets are cut off.
    std::pair<char const*, char const*> const cases[] = {
        { "claude 2.1.3 (Claude Code)", "2.1.3" },
        { "codex-cli 0.46.0\n", "0.46.0" },
        { "tool vV1.2,\nbuilt today", "1.2" },
        { "tool (3)", "" },
        { "v", "" },
        { "", "" },
    };
    for (auto const& [output, version] : cases)
        EXPECT_EQ(extractCLIField(output), version) << output;

    // Compared as text, 2.1.10 would come before 2.1.9.
    EXPECT_TRUE(newerVersion("2.1.10", "2.1.9"));
    EXPECT_FALSE(newerVersion("2.1", "2.1.0"));
    EXPECT_FALSE(newerVersion(" ", ""));
}

} // namespace
} // namespace zelvik::airuntime
