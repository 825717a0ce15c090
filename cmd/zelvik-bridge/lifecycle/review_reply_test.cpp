#include "lifecycle/review_reply.h"

#include "lifecycle/review_context.h"

#include <gmock/gmock.h>

namespace zelvik::lifecycle {
namespace {

// "<verdict>", followed by "; <severity>: <message>" for each finding.
std::string read(std::string_view reply)
{
    auto const parsed = parseReviewReply(reply);
    auto text = parsed.verdict;
    for (auto const& finding : parsed.findings)
        text += fmt::format("; {}: {}", finding.Severity, finding.Message);
    return text;
}

TEST(ReviewReply, PassesOnlyWithAClearVerdictAndNothingSevere)
{
    struct {
        char const *reply, *expected;
    } const cases[] = {
        { "VERDICT: PASS", "pass" },
        { "**Verdict: Pass**\n\nNo remarks.", "pass" },
        { "VERDICT: PASS\n* [nit] Rename the variable.", "pass; minor: Rename the variable." },
        { "VERDICT: PASS\n- [blocker] Secrets are logged.", "must-fix; blocker: Secrets are logged." },
        { "VERDICT: PASS\n\t• [ Security ] Open redirect\r\n", "must-fix; major: Open redirect" },
        { "VERDICT: PASS, although you must fix an import.", "must-fix" },
        { "VERDICT: MUST-FIX\n- [CRITICAL] No migration.\n- [major] No seed.\n- (major) No tag",
            "must-fix; blocker: No migration.; major: No seed." },
        { "VERDICT: PASS or VERDICT: MUST-FIX", "must-fix" },
        { "The change looks fine to me.", "must-fix" },
        { "VERDICT: PASS\n- [] Nothing\n- [ ] Nothing either", "pass" },
        { "[major", "must-fix" },
        { " \n", "must-fix" },
        { "", "must-fix" },
    };
    for (auto const& [reply, expected] : cases)
        EXPECT_EQ(read(reply), expected) << reply;
}

TEST(ReviewReply, TheSummaryBeginsWithTheMostSevereFindings)
{
    EXPECT_EQ(summarizeFindings({}), "");
    EXPECT_EQ(summarizeFindings(
                  { { "minor", "a" }, { "major", "b" }, { "blocker", "c" }, { "major", "d" }, { "unknown", "e" } }),
        "[blocker] c\n[unknown] e\n[major] b\n[major] d\n[minor] a");
}

TEST(ReviewContext, NamesWhatIsMissing)
{
    EXPECT_EQ(buildReviewContext(" ", {}, {}),
        "REPOSITORY CODING CONVENTIONS (rules/, from the base branch - the bar this change must meet):\n"
        "(none provided)\n\n"
        "CLAUDE.md PROJECT INSTRUCTIONS (from the base branch):\n(none provided)\n\n"
        "GIT DIFF UNDER REVIEW:\n(empty diff - the agent produced no changes)\n");
}

TEST(ReviewContext, ALongDiffPushesTheConventionsOut)
{
    std::string diff;
    for (int i = 1; i <= 601; ++i)
        diff += fmt::format("+line {} {}\n", i, std::string(100, 'x'));
    auto const context = buildReviewContext(diff, { .rules = "No tabs.", .claude = "Be kind." }, {});
    EXPECT_EQ(context.size(), 48'000u);
    EXPECT_TRUE(context.starts_with("[... earlier review context truncated to fit the size budget ...]\n"));
    EXPECT_FALSE(context.contains("No tabs."));
    EXPECT_TRUE(context.ends_with("x\n"));
    EXPECT_TRUE(context.contains("+line 601 "));
}

TEST(ReviewContext, TheCutCountsCharactersAndKeepsTheEnd)
{
    std::string text;
    for (int i = 0; i < 200; ++i)
        text += i < 166 ? "ä" : "ö";
    std::string end;
    for (int i = 0; i < 34; ++i)
        end += "ö";
    EXPECT_EQ(clampRunes(text, 200), text);
    EXPECT_EQ(clampRunes(text, 100), "[... earlier review context truncated to fit the size budget ...]\n" + end);
    EXPECT_EQ(clampRunes(text, 34), end);
    EXPECT_EQ(clampRunes(text, 0), "");
}

} // namespace
} // namespace zelvik::lifecycle
