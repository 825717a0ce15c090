// An autonomous build on the real tools: Claude Code does the work, Codex judges and reviews it.

#include "code_agent_fixture.h"

namespace zelvik {
namespace {

using ::testing::HasSubstr;

using AutonomousBuild = testing::CodeAgentProject;

// What the judge's model answers.
testing::ModelAnswer judge(std::string_view status)
{
    // The ID must be that of the criterion in the test below, "c1". Doubled braces are single ones
    // in the result.
    return testing::say(
        fmt::format(R"({{"results":[{{"id":"c1","status":"{}","reason":"As the file shows"}}]}})", status));
}

TEST_F(AutonomousBuild, WorksUntilTheTestPassesAndTheReviewerIsSatisfied)
{
    keepOnly({ "claude", "codex" });
    startDaemon();
    waitUntilReady("codex");
    // The answers are used in order, whichever tool asks. Writing a file takes two: the tool call,
    // and "Done." after its result. The three rounds leave "bye", "hello" and "hello, please": the
    // first fails the test, the second fails only the review, the third passes both.
    model.script({
        testing::writeFile("greeting", "bye\n"),
        testing::say("Done."),
        judge("unmet"),
        testing::runCommand("echo hello > greeting"),
        testing::say("Done."),
        judge("met"),
        testing::say("VERDICT: MUST-FIX\n- [major] Say please"),
        testing::runCommand("echo hello, please > greeting"),
        testing::say("Done."),
        judge("met"),
        testing::say("VERDICT: PASS"),
    });
    json::Object const criterion { { "ID", "c1" }, { "Text", "It greets" } };
    json::Object const caps { { "MaxIterations", 5 }, { "MaxWallClockSecs", 600 }, { "MaxReviewRemediations", 2 } };
    // The command also prints a null byte, so the build has to cope with test output that is not
    // plain text.
    auto const run = finish(startRun("/code-agent/build",
        { { "Workspace", project.native() }, { "Cli", "claude" }, { "Planner", "codex" }, { "Spec", "Add a greeting" },
            { "Criteria", json::Array { criterion } }, { "TestCmd", R"(printf 'a\000b\n'; grep hello greeting)" },
            { "Caps", caps } }));
    EXPECT_EQ(run.State, "done") << run.Error;
    ASSERT_TRUE(run.Report);
    EXPECT_EQ(run.Report->Iterations, 3);
    EXPECT_EQ(run.Report->ReviewRemediations, 1);
    EXPECT_EQ(run.Report->GateVerdict, "pass");
    EXPECT_EQ(run.Report->GateReviewer, "openai");
    EXPECT_EQ(git({ "show", run.Branch + ":greeting" }), "hello, please");
    ASSERT_EQ(model.requests().size(), 11u);
    // Counted from 0, request 3 opens the second round with the failed test, and request 7 opens
    // the third with the reviewer's finding.
    EXPECT_THAT(model.requests()[3].input, HasSubstr("TEST STATUS: FAILED"));
    EXPECT_THAT(model.requests()[7].input, HasSubstr("Say please"));
}

} // namespace
} // namespace zelvik
