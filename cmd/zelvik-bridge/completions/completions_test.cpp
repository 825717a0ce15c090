/*
 * Runs whole stages through Completions::run with fake providers and a fake cloud, and checks both
 * the request that reaches the provider and the evidence that comes back. The tests vary the
 * role's profile, the registered providers and the stage request to reach each step's failure, the
 * choice of another provider, and the two places where skills can go.
 */
#include "completions/test_completions.h"

namespace zelvik::completions {
namespace {

using namespace airuntimeprotocol;
using ::testing::ElementsAre;
using testing::errorText;
using testing::FakeAdapter;
using ::testing::HasSubstr;

struct StagesTest : testing::TestCompletions {
    StageResult run(StageRequest request)
    {
        // Changes the fixture's own copy, so a test can reuse its request.
        request.folder = project;
        return completions.run(Context::background(), request);
    }
    StageResult run(std::string const& role)
    {
        // The capital and the blank in the tool's name must be normalised, or the fallback would
        // not resolve to "claude-desktop".
        return run({ .role = role, .fallbackTool = "Claude ", .instructions = "Judge it.", .input = "The change" });
    }

    static std::string failure(StageResult const& result)
    {
        // Empty if the stage recorded no failure.
        return result.evidence.Failure ? result.evidence.Failure->Code : "";
    }
};

TEST_F(StagesTest, AnswersOnThePlannerOfAPlainProfile)
{
    auto& claude = addProvider();
    // A second ready provider, so that the choice of claude must come from the fallback tool and
    // not from a lack of alternatives.
    addProvider("codex-desktop");
    auto const result = run({ .role = "plan",
        .conversationID = 7,
        .fallbackTool = "claude",
        .fallbackModel = "model-a",
        .instructions = "Ask.",
        .input = "Fix it" });
    EXPECT_EQ(result.answer.value(), "Hello");

    auto const request = claude.requests().at(0);
    EXPECT_EQ(request.Instructions, "Ask.");
    EXPECT_EQ(request.Input, "Fix it");
    EXPECT_EQ(request.ModelID, "model-a");
    EXPECT_EQ(request.WorkingDirectory, project.native());
    // Derived from the conversation id, as this request has no delegation.
    EXPECT_EQ(request.ResourceType + " " + request.ResourceRef, "conversation 7");

    auto const& evidence = result.evidence;
    EXPECT_EQ(evidence.Role, "plan");
    EXPECT_EQ(evidence.SelectedInstanceID, "claude-desktop");
    EXPECT_EQ(evidence.TerminalStatus, "completed");
    // The request id in the evidence leads to the turn's row in the ledger.
    EXPECT_EQ(turnStatus(evidence.RequestID), "completed");
}

TEST_F(StagesTest, NamesTheFailedStep)
{
    // Goes through the steps backwards, from the model call to the profile. Each later part fails
    // earlier, so less evidence can be expected of it.
    auto& claude = addProvider();
    claude.setFailure("Start", Error("no process"));
    auto const selected = [](StageResult const& result) { return result.evidence.SelectedInstanceID; };

    auto result = run("plan");
    EXPECT_EQ(result.step, StageStep::Completion);
    EXPECT_EQ(errorText(result.answer), "start lifecycle runtime: no process");
    EXPECT_EQ(failure(result), "completion");
    // The selection was made before Start failed, so the evidence still names the instance.
    EXPECT_EQ(selected(result), "claude-desktop");

    // No codex provider is registered here, and the claude instance is not taken in its place.
    result = run({ .role = "plan", .fallbackTool = "codex", .input = "Fix it" });
    EXPECT_EQ(result.step, StageStep::Selection);
    EXPECT_EQ(errorText(result.answer), "no ready lifecycle runtime satisfies the resolved executor");
    EXPECT_EQ(failure(result), "selection");
    EXPECT_EQ(result.evidence.SelectionRejection, result.answer.error().text());

    // Skill 9 does not exist in the fake cloud. The profile was resolved before that came out, so
    // its source is still in the evidence.
    setProfile(
        "plan", { { "Skills", json::Array { json::Object { { "AISkillID", 9 } } } }, { "SourceScope", "team" } });
    result = run("plan");
    EXPECT_EQ(result.step, StageStep::Skills);
    EXPECT_EQ(errorText(result.answer), "configured review skill 9 is unavailable");
    EXPECT_EQ(failure(result), "skill_resolution");
    EXPECT_EQ(result.evidence.ProfileSource, "team");

    // An owner that the request did not ask for makes the profile invalid. The evidence then shows
    // owner 0, as a refused profile is not recorded.
    setProfile("plan", { { "TaskOwnerUserID", 2 } });
    result = run("plan");
    EXPECT_EQ(result.step, StageStep::Profile);
    EXPECT_EQ(errorText(result.answer), "resolved lifecycle profile target does not match its request");
    EXPECT_EQ(failure(result), "profile_resolution");
    EXPECT_EQ(result.evidence.TaskOwnerUserID, 0);
}

TEST_F(StagesTest, ReviewsOnAnotherProviderIfThereIsOne)
{
    addProvider();
    StageRequest const request {
        .role = "review", .fallbackTool = "claude", .preferAnotherTool = true, .input = "Diff"
    };
    // With claude as the sole provider, the excluded tool is used after all, and the evidence
    // marks the review as degraded.
    auto result = run(request);
    EXPECT_EQ(result.evidence.SelectedProvider, "claude");
    EXPECT_EQ(result.evidence.DegradedReason, "forced_self_review");

    // As soon as another provider is ready the same request goes there, with no degradation.
    addProvider("codex-desktop");
    result = run(request);
    EXPECT_EQ(result.evidence.SelectedProvider, "codex");
    EXPECT_FALSE(result.evidence.Degraded);
}

TEST_F(StagesTest, PutsSkillsIntoTheInstructionsOrTheInput)
{
    auto& claude = addProvider();
    cloud.service.change([](testing::Workspace& workspace) {
        workspace.skills = { { .ID = 4, .Name = "Tests", .Key = "tests", .Body = "Test it." } };
    });
    setProfile("judge", { { "Skills", json::Array { json::Object { { "AISkillID", 4 } } } } });
    ASSERT_EQ(errorText(run("judge").answer), "");
    // Without a renderer for the input, the skills are appended to the instructions under their
    // own heading.
    EXPECT_EQ(claude.requests().at(0).Instructions, "Judge it.\n\nROLE PROFILE SKILLS:\n## Tests\nTest it.");

    StageRequest request { .role = "judge", .fallbackTool = "claude", .instructions = "Judge it." };
    request.extraSkills = { { .Name = "More", .Body = "Lint it." } };
    // With a renderer the skills go into the input alone, the profile's before the extra ones, and
    // the instructions stay as they were.
    request.inputWithSkills = [](std::vector<Skill> const& skills) { return "Bar:\n" + ClampSkills(skills) + "\nEnd"; };
    ASSERT_EQ(errorText(run(request).answer), "");
    EXPECT_EQ(claude.requests().at(1).Instructions, "Judge it.");
    EXPECT_EQ(claude.requests().at(1).Input, "Bar:\n## Tests\nTest it.\n\n## More\nLint it.\nEnd");

    // Keeps the heading but drops the body "Test it.", which must count as truncated.
    request.inputWithSkills = [](auto const&) { return "## Tests"; };
    auto const result = run(request);
    EXPECT_EQ(errorText(result.answer), "required profile skills were truncated from the lifecycle prompt");
    EXPECT_EQ(failure(result), "skill_resolution");
    // Still the two requests from before: the check stops the stage ahead of the model call.
    EXPECT_EQ(claude.requests().size(), 2);
}

} // namespace
} // namespace zelvik::completions
