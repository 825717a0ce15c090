/*
 * Tests the judge from the parsing of a reply up to the request that a provider receives.
 * JudgeTest runs judgeCriteria() against a scripted provider and flattens the result into lines of
 * text, which the tests compare. They cover what is asked, how long input is cut, how failures are
 * reported and what becomes of replies in the wrong form.
 */
#include "lifecycle/judge.h"

#include "lifecycle/test_stages.h"

namespace zelvik::lifecycle {
namespace {

using runs::acceptanceCriterion;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::StartsWith;

// An empty reason leaves a trailing space, as in "c1 met: ", which the expected strings must keep.
std::vector<std::string> outline(std::vector<runs::criterionResult> const& results)
{
    std::vector<std::string> lines;
    for (auto const& result : results)
        lines.push_back(fmt::format("{} {}: {}", result.ID, result.Status, result.Reason));
    return lines;
}

// Lists c3 before c1 to show that the order of the results comes from the criteria, and pads a
// reason to show that it is trimmed. The doubled braces are literal ones for fmt; {0} puts the
// same status into both entries.
std::string verdicts(std::string_view status)
{
    return fmt::format(R"({{"results":[{{"id":"c3","status":"{0}","reason":" tested "}},)"
                       R"({{"id":"c1","status":"{0}","reason":""}}]}})",
        status);
}

struct JudgeTest : testing::TestStages {
    // The outline of the results, and the failure if there is one.
    std::vector<std::string> judge(std::vector<acceptanceCriterion> const& judged, std::string_view diff = "+tick",
        std::string_view verification = "ok")
    {
        // The spaces around the spec let the tests see that the request holds it trimmed.
        auto const result
            = judgeCriteria(Context::background(), completions, run, " Mend it ", judged, diff, verification);
        auto lines = outline(result.Criteria);
        // The failure comes last, so a test can read it with back().
        if (result.Failure)
            lines.push_back(result.Failure->text());
        return lines;
    }

    // c2 is the process criterion. It stands in the middle so that a verdict given to the wrong
    // neighbour would show.
    std::vector<acceptanceCriterion> const criteria { { "c1", "It ticks" }, { "c2", "Open a PR" },
        { "c3", "It rings" } };
};

// The cases are: text around the JSON with odd case and spacing; a repeated ID, whose last verdict
// counts, beside an ID with a stray space, which matches nothing; JSON that is cut off; and no
// JSON at all.
TEST(JudgeReply, ACriterionWithoutAClearVerdictIsUnmet)
{
    std::vector<acceptanceCriterion> const criteria { { "a", "It ticks" }, { "b", "It rings" } };
    struct {
        char const *reply, *first, *second;
    } const cases[] = {
        { R"(Well: {"results":[{"id":"b","status":"unmet","reason":"silent"},{"id":"a","status":" MET "}]} Bye)",
            "a met: ", "b unmet: silent" },
        { R"({"results":[{"id":"a","status":"met"},{"id":"a","status":"partially met"},{"id":" b","status":"met"}]})",
            "a unmet: ", "b unmet: no verdict returned" },
        { R"({"results":[{"id":"a","status":"met"})", "a unmet: no verdict returned", "b unmet: no verdict returned" },
        { "All criteria are met.", "a unmet: no verdict returned", "b unmet: no verdict returned" },
    };
    for (auto const& [reply, first, second] : cases)
        EXPECT_THAT(outline(parseJudgeReply(reply, criteria)), ElementsAre(first, second));
}

TEST_F(JudgeTest, AsksTheModelOnlyWhatADiffCanShow)
{
    auto& claude = addProvider();
    EXPECT_THAT(judge({ { "c1", "Merge into main" } }),
        ElementsAre("c1 met: handled automatically by the orchestrator after the build"));
    // A provider is ready here, so the lack of calls shows that a process criterion needs no
    // model.
    EXPECT_TRUE(claude.calls().empty());
    EXPECT_TRUE(stages().empty());

    claude.setScript([](Turn& turn) { turn.answer(verdicts("met")); });
    std::string diff;
    // One line more than the limit of 400, so just "+1" must be missing from the request.
    for (int i = 1; i <= 401; ++i)
        diff += fmt::format("+{}\n", i);
    EXPECT_THAT(judge(criteria, diff),
        ElementsAre("c1 met: ", "c2 met: handled automatically by the orchestrator after the build", "c3 met: tested"));
    EXPECT_THAT(stages(), ElementsAre("judge ok"));

    auto const request = claude.requests().at(0);
    EXPECT_EQ(request.ModelID, "model-a");
    EXPECT_EQ(request.WorkingDirectory, project.native());
    // c2 is absent from the list because the model is not asked about it.
    EXPECT_TRUE(request.Input.starts_with("SPEC:\nMend it\n\nACCEPTANCE CRITERIA:\nc1: It ticks\nc3: It rings\n\n"
                                          "GIT DIFF:\n+2\n+3\n"))
        << request.Input;
    EXPECT_TRUE(request.Input.ends_with("+401\n\nTEST OUTPUT:\nok\n"));
}

TEST_F(JudgeTest, LongLinesStillFitIntoTheRequest)
{
    auto& claude = addProvider();
    claude.setScript([](Turn& turn) { turn.answer(verdicts("met")); });
    // About 800,000 bytes in 80 lines. As a diff that is far below 400 lines, so there the size
    // limit has to do the cutting.
    std::string lines;
    for (int i = 1; i <= 80; ++i)
        lines += fmt::format("{} {}\n", std::string(10'000, 'x'), i);
    EXPECT_THAT(judge(criteria, "+a\n" + lines + "+tick", lines + "1 failed"), Contains("c1 met: "));

    auto const input = claude.requests().at(0).Input;
    // The diff and the test output may take 32,000 and 16,000, together 48,000, which leaves 2,000
    // for the rest.
    EXPECT_LT(input.size(), 50'000u);
    EXPECT_THAT(input, HasSubstr("SPEC:\nMend it\n"));
    // Both sections keep their end, where the newest lines and the summary of a test run stand.
    EXPECT_THAT(input, HasSubstr("x 80\n+tick\n\nTEST OUTPUT:\n"));
    EXPECT_THAT(input, EndsWith("x 80\n1 failed\n"));
}

TEST_F(JudgeTest, SaysWhichModelCouldNotJudgeAndWhy)
{
    // The whole message when no provider is registered. With one that is not ready, its own reason
    // follows after a colon.
    constexpr char none[]
        = "no model could judge the changes: no ready lifecycle runtime satisfies the resolved executor";
    EXPECT_THAT(judge(criteria),
        ElementsAre("c1 unmet: judge unavailable: model error",
            "c2 met: handled automatically by the orchestrator after the build",
            "c3 unmet: judge unavailable: model error", none));

    auto& claude = addProvider();
    auto signedOut = claude.Describe(Context::background()).value();
    signedOut.Health.State = "authentication-required";
    signedOut.Health.Message = "Sign in first";
    claude.setInstance(signedOut);
    EXPECT_EQ(judge(criteria).back(), none + std::string(": Fake provider is not ready: Sign in first"));

    signedOut.Health.State = "ready";
    claude.setInstance(signedOut);
    // Starts from what the two calls above have left, so that the comparison at the end covers
    // just the faults: one more entry for each, in order.
    Lines expected = stages();
    for (auto const& [failure, script] : faults(verdicts("met"))) {
        claude.setScript(script);
        EXPECT_THAT(judge(criteria).back(), StartsWith("Fake provider (model-a) could not judge the changes: "))
            << failure;
        expected.push_back(std::string("judge ") + failure);
    }
    EXPECT_EQ(stages(), expected);
}

// Prose without JSON is an answer without verdicts, not a failure, so no failure line follows the
// results. A code fence around valid JSON does no harm.
TEST_F(JudgeTest, AnAnswerInAnotherFormCountsAsFarAsItHasVerdicts)
{
    auto& claude = addProvider();
    claude.setScript([](Turn& turn) { turn.answer("Everything is met!"); });
    EXPECT_THAT(judge(criteria),
        ElementsAre("c1 unmet: no verdict returned",
            "c2 met: handled automatically by the orchestrator after the build", "c3 unmet: no verdict returned"));
    claude.setScript([](Turn& turn) { turn.answer("```json\n" + verdicts("met") + "\n```"); });
    EXPECT_THAT(judge(criteria), Contains("c3 met: tested"));
    // Two calls of judge() make two requests: the malformed answer has not led to a second
    // attempt.
    EXPECT_EQ(claude.requests().size(), 2u) << "nothing is asked twice";
}

} // namespace
} // namespace zelvik::lifecycle
