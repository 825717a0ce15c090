#include "lifecycle/judge.h"

#include "lifecycle/test_stages.h"

namespace zelvik::lifecycle {
namespace {

using runs::acceptanceCriterion;
using ::testing::ElementsAre;

std::vector<std::string> outline(std::vector<runs::criterionResult> const& results)
{
    std::vector<std::string> lines;
    for (auto const& result : results)
        lines.push_back(fmt::format("{} {}: {}", result.ID, result.Status, result.Reason));
    return lines;
}

std::string verdicts(std::string_view status)
{
    return fmt::format(R"({{"results":[{{"id":"c3","status":"{0}","reason":" tested "}},)"
                       R"({{"id":"c1","status":"{0}","reason":""}}]}})",
        status);
}

struct JudgeTest : testing::TestStages {
    std::vector<std::string> judge(std::vector<acceptanceCriterion> const& judged, std::string_view diff = "+tick")
    {
        return outline(judgeCriteria(Context::background(), completions, run, " Mend it ", judged, diff, "ok"));
    }

    std::vector<acceptanceCriterion> const criteria { { "c1", "It ticks" }, { "c2", "Open a PR" },
        { "c3", "It rings" } };
};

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
    EXPECT_TRUE(claude.calls().empty());
    EXPECT_TRUE(stages().empty());

    claude.setScript([](Turn& turn) { turn.answer(verdicts("met")); });
    std::string diff;
    for (int i = 1; i <= 401; ++i)
        diff += fmt::format("+{}\n", i);
    EXPECT_THAT(judge(criteria, diff),
        ElementsAre("c1 met: ", "c2 met: handled automatically by the orchestrator after the build", "c3 met: tested"));
    EXPECT_THAT(stages(), ElementsAre("judge ok"));

    auto const request = claude.requests().at(0);
    EXPECT_EQ(request.ModelID, "model-a");
    EXPECT_EQ(request.WorkingDirectory, project.native());
    EXPECT_TRUE(request.Input.starts_with("SPEC:\nMend it\n\nACCEPTANCE CRITERIA:\nc1: It ticks\nc3: It rings\n\n"
                                          "GIT DIFF:\n+2\n+3\n"))
        << request.Input;
    EXPECT_TRUE(request.Input.ends_with("+401\n\nTEST OUTPUT:\nok\n"));
}

TEST_F(JudgeTest, AJudgeThatFailsMeetsNothing)
{
    auto& claude = addProvider();
    auto all = faults(verdicts("met"));
    all.push_back({ "invalid_structured_output", [](Turn& turn) { turn.answer("Everything is met!"); } });
    Lines expected;
    for (auto const& [failure, script] : all) {
        claude.setScript(script);
        EXPECT_THAT(judge(criteria),
            ElementsAre("c1 unmet: judge unavailable: model error",
                "c2 met: handled automatically by the orchestrator after the build",
                "c3 unmet: judge unavailable: model error"))
            << failure;
        expected.push_back(std::string("judge ") + failure);
    }
    EXPECT_EQ(stages(), expected);
}

} // namespace
} // namespace zelvik::lifecycle
