#include "runs/lifecycle_evidence.h"

#include "runs/build_request.h"
#include "runs/chat_request.h"

#include <gmock/gmock.h>

namespace zelvik::runs {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;

TEST(LifecycleEvidence, DescribesAStageAsFarAsItGot)
{
    lifecycleResolvedProfile const profile { .SourceScope = "user",
        .EffectiveExecutor = { .CLI = "claude" },
        .Skills = { { .AISkillID = 5, .Body = "a long text" } } };
    auto const failed
        = json::encode(lifecycleEvidence("review", profile, {}, { .Failure = { { "selection", "none" } } }));
    EXPECT_THAT(failed, HasSubstr(R"("effectiveExecutor":{"CLI":"claude"})"));
    EXPECT_THAT(failed, HasSubstr(R"("failure":{"Code":"selection","Message":"none"})"));
    EXPECT_THAT(failed, Not(HasSubstr("selectedInstanceId")));
    EXPECT_THAT(failed, Not(HasSubstr("a long text")));

    lifecycleRuntimeSelection selection { .Effective = { .CLI = "codex" } };
    selection.Instance.ID = "codex-desktop";
    EXPECT_EQ(lifecycleEvidence("review", profile, selection, {}).EffectiveExecutor.CLI, "codex");
}

TEST(LifecycleEvidence, ReadsRepliesCriteriaAndNames)
{
    EXPECT_EQ(extractJSONObject("Sure: {\"a\":{}} Done."), "{\"a\":{}}");
    EXPECT_EQ(extractJSONObject("} {"), "");
    EXPECT_TRUE(isProcessCriterion("Open a PR against main"));
    EXPECT_TRUE(isProcessCriterion("Merged rows stay merged")) << "the words are matched anywhere";
    EXPECT_FALSE(isProcessCriterion("The button is green"));
    EXPECT_EQ(lifecycleProviderInstanceID(" Codex "), "codex-desktop");
    EXPECT_EQ(lifecycleProviderInstanceID(" "), "");
}

TEST(RunRequests, AreReadWithoutRegardToCase)
{
    auto const chat = json::decode<codeAgentChatRequest>(R"({"cli": "codex", "MODE": " Complete ", "x": 1})").value();
    EXPECT_EQ(chat.Cli, "codex");
    EXPECT_TRUE(chat.isCompletionMode());
    auto const build = json::decode<codeAgentBuildRequest>(R"({"spec": "s", "caps": {"maxiterations": 3}})").value();
    EXPECT_EQ(build.Caps.MaxIterations, 3);
    EXPECT_FALSE(build.GateSkillSnapshots);
    EXPECT_THAT(json::encode(build), Not(HasSubstr("GateSkillSnapshots")));
}

} // namespace
} // namespace zelvik::runs
