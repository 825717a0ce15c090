#include "builds/test_builds.h"

namespace zelvik::builds {
namespace {

using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

using Builds = TestBuilds;

// The type of each frame that describes the build's progress.
std::vector<std::string> frameTypes(generation::FrameQueue& frames)
{
    std::vector<std::string> types;
    while (auto const frame = frames.pop(Context::background())) {
        auto const data = json::decode(text::trim(std::string_view(**frame).substr(5)));
        if (data && !data->textAt("type").empty())
            types.emplace_back(data->textAt("type"));
    }
    return types;
}

TEST_F(Builds, WorkUntilTheTestsPassAndTheReviewerIsSatisfied)
{
    tools.add("codex", { .script = R"(
        while [ ! -e "$HOME/watched" ]; do sleep 0.01; done
        echo turn >> "$HOME/turns"
        echo "$*" > "$HOME/task"
        case $(wc -l < "$HOME/turns") in
            1) echo bye > greeting ;;
            2) echo hello > greeting ;;
            *) echo hello, please > greeting ;;
        esac
        echo edited)" });
    reviews = { "VERDICT: MUST-FIX\n- [major] Say please" };
    auto const id = startBuild();
    auto const watched = generations.registry.get(id)->subscribe();
    write(tools.home() / "watched", "");
    EXPECT_THAT(frameTypes(*watched.frames),
        ElementsAre("iteration", "test", "criterion",                // the test fails
            "iteration", "test", "criterion", "gate", "remediation", // the review asks for a change
            "iteration", "test", "criterion", "gate", "report"));

    auto const record = finished(id);
    EXPECT_EQ(record.State, "done") << record.Error;
    EXPECT_EQ(record.Mode, "autonomous");
    EXPECT_EQ(record.Task, "Add a greeting");
    EXPECT_THAT(record.Files, ElementsAre("greeting"));
    EXPECT_EQ(git(source, { "show", record.Branch + ":greeting" }), "hello, please");
    ASSERT_TRUE(record.Report);
    EXPECT_EQ(record.Report->Iterations, 3);
    EXPECT_EQ(record.Report->GateVerdict, "pass");
    EXPECT_EQ(record.Report->GateReviewer, "claude");
    EXPECT_EQ(record.Report->LifecycleEvidence.size(), 5u);
    EXPECT_THAT(readFile(tools.home() / "task").value(), HasSubstr("\n- major: Say please\n"));
    EXPECT_THAT(readFile(Path(record.WorktreeDir) / "run.json").value(),
        AllOf(HasSubstr(R"("state": "done")"), HasSubstr(R"("gateVerdict": "pass")")));
}

} // namespace
} // namespace zelvik::builds
