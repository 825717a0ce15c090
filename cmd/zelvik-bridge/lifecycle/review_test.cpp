#include "lifecycle/review.h"

#include "lifecycle/check_skills.h"
#include "lifecycle/test_stages.h"

namespace zelvik::lifecycle {
namespace {

using completions::Skill;
using ::testing::ElementsAre;
using ::testing::StartsWith;

struct ReviewTest : testing::TestStages {
    reviewResult review(std::vector<Skill> const& skills = {})
    {
        return runLifecycleReview(Context::background(), completions, run, "+tick", { .rules = "No tabs." }, skills);
    }

    // "<id> passed" or "<id> <reason>" for each check.
    Lines check(std::vector<std::uint64_t> ids, completions::orgSkillFetcher fetcher)
    {
        CheckRequest const request { .skillIDs = std::move(ids),
            .diff = "+tick",
            .verification = "all green",
            .contextSkills = { { .Name = "Style", .Body = "Be brief." } },
            .fetcher = std::move(fetcher) };
        Lines lines;
        for (auto const& outcome : runCheckSkillsWithFetcher(Context::background(), completions, run, request))
            lines.push_back(fmt::format("{} {}", outcome.SkillID, outcome.Passed ? "passed" : outcome.Reason));
        return lines;
    }
};

TEST_F(ReviewTest, AnotherProviderReviewsIfThereIsOne)
{
    auto& claude = addProvider();
    claude.setScript([](Turn& turn) { turn.answer("VERDICT: MUST-FIX\n- [major] No test"); });
    auto result = review();
    EXPECT_EQ(result.Verdict, "must-fix");
    ASSERT_EQ(result.Findings.size(), 1u);
    EXPECT_EQ(result.Findings[0].Message, "No test");
    EXPECT_EQ(result.Reviewer, "claude");
    EXPECT_TRUE(result.Degraded);
    EXPECT_EQ(result.DegradedBy, "forced_self_review");

    auto& codex = addProvider("codex-desktop");
    codex.setScript([](Turn& turn) { turn.answer("VERDICT: PASS"); });
    result = review({ { .Name = "Style", .Body = "Be brief." } });
    EXPECT_EQ(result.Verdict, "pass");
    EXPECT_EQ(result.Reviewer, "codex");
    EXPECT_FALSE(result.Degraded);
    EXPECT_THAT(stages(), ElementsAre("review ok", "review ok"));

    auto const input = codex.requests().at(0).Input;
    EXPECT_TRUE(input.contains("No tabs.\n")) << input;
    EXPECT_TRUE(input.ends_with("\nORG CODING SKILLS (supplementary guidance):\n## Style\nBe brief.\n"
                                "\nGIT DIFF UNDER REVIEW:\n+tick\n"))
        << input;
}

TEST_F(ReviewTest, SaysWhichModelCouldNotReviewAndWhy)
{
    auto& codex = addProvider("codex-desktop");
    Lines expected;
    for (auto const& [failure, script] : faults("VERDICT: PASS")) {
        codex.setScript(script);
        auto const result = review();
        ASSERT_TRUE(result.Failure) << failure;
        EXPECT_THAT(result.Failure->text(), StartsWith("Fake provider could not review the changes: ")) << failure;
        EXPECT_EQ(result.Verdict + " " + result.Reviewer, "must-fix codex");
        EXPECT_EQ(summarizeFindings(result.Findings),
            "[major] the independent review could not run on the device: " + result.Failure->text());
        expected.push_back(std::string("review ") + failure);
    }
    EXPECT_EQ(stages(), expected);

    codex.setScript([](Turn& turn) { turn.answer("Where to begin? I like clocks."); });
    EXPECT_EQ(review().Verdict, "must-fix");
    EXPECT_FALSE(review().Failure);
}

TEST(ReviewFailure, ALimitIsToldAsAPause)
{
    std::pair<char const*, char const*> const cases[] = {
        { "HTTP status 429", "a rate limit" },
        { "503: quota exceeded", "a quota" },
        { "error 529", "a overloaded" },
    };
    for (auto const& [failure, signal] : cases)
        EXPECT_EQ(failureNotice({ .Reviewer = "codex", .Failure = Error(failure) }),
            fmt::format("Code review paused: the review model (codex) reported {}. Skipping further review to protect "
                        "your subscription.",
                signal));
    EXPECT_EQ(failureNotice({ .Failure = Error("connection refused") }), "connection refused");
}

TEST_F(ReviewTest, EachCheckIsOneJudgement)
{
    auto& codex = addProvider("codex-desktop");
    codex.setScript([](Turn& turn) {
        std::string_view const input = turn.request.Input;
        turn.answer(input.contains("CHECK - Licence:") ? "VERDICT: PASS"
                : input.contains("CHECK - skill 3:")
                ? "VERDICT: MUST-FIX\n- [minor] Odd"
                : "VERDICT: MUST-FIX\n- [blocker] One\n- [minor] Odd\n- [major] Two");
    });
    auto const fetcher = [](Context const&) -> Result<std::vector<Skill>> {
        return std::vector<Skill> { { .ID = 1, .Name = " Licence ", .Body = "Has a header" },
            { .ID = 2, .Name = "Names" }, { .ID = 3, .Body = "Is even" }, { .ID = 4, .Name = " " } };
    };
    EXPECT_THAT(check({ 2, 1, 3, 4 }, fetcher),
        ElementsAre("2 Names: One; Two", "1 passed", "3 skill 3 flagged the change without naming a finding",
            "4 this check is not available on the device"));
    EXPECT_THAT(stages(), ElementsAre("review ok", "review ok", "review ok"));
    EXPECT_EQ(codex.requests().at(0).Input,
        "ORG CODING SKILLS (supplementary guidance):\n## Style\nBe brief.\n\n"
        "CHECK - Names:\n(this check has no instructions, so it cannot be judged: report MUST-FIX)\n\n"
        "BUILD AND TEST OUTPUT:\nall green\n\n"
        "GIT DIFF UNDER CHECK:\n+tick\n");
}

TEST_F(ReviewTest, SaysWhyTheChecksCannotRun)
{
    auto& codex = addProvider("codex-desktop");
    codex.setFailure("Start", Error("no process"));
    auto const fetcher = [](Context const&) -> Result<std::vector<Skill>> {
        return std::vector<Skill> { { .ID = 1, .Name = "Licence" } };
    };
    EXPECT_THAT(check({ 1 }, fetcher),
        ElementsAre(
            "1 this check could not run on the device: Fake provider could not run it: start lifecycle runtime: "
            "no process"));
    EXPECT_THAT(check({ 1, 2 }, [](Context const&) -> Result<std::vector<Skill>> { return fail("offline"); }),
        ElementsAre("1 this check could not be loaded on the device: offline",
            "2 this check could not be loaded on the device: offline"));
    EXPECT_THAT(check({ 1 }, {}), ElementsAre("1 this check is not available on the device"));
    EXPECT_TRUE(check({}, fetcher).empty());
}

} // namespace
} // namespace zelvik::lifecycle
