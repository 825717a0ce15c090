#include "runs/workspace_inspection.h"

#include "runs/test_runs.h"

#include <set>

namespace zelvik::runs {
namespace {

using testing::errorText;

using InspectionTest = TestRuns;

TEST_F(InspectionTest, TheFingerprintCoversEveryChange)
{
    auto const run = finishedRun();
    Path const folder = worktrees / "run-1";
    std::set<std::string> fingerprints;
    auto const changed = [&] {
        auto const inspection = inspectAutomationWorkspace(forever, run->record());
        EXPECT_EQ(inspection->fingerprint, inspectAutomationWorkspace(forever, run->record())->fingerprint);
        return fingerprints.insert(inspection->fingerprint).second;
    };
    EXPECT_TRUE(changed());
    write(folder / "new", "a");
    EXPECT_TRUE(changed());
    std::filesystem::permissions(folder / "new", std::filesystem::perms::owner_all);
    EXPECT_TRUE(changed());
    git(folder, { "add", "new" });
    EXPECT_TRUE(changed()) << "staged";
    std::filesystem::remove(folder / "README");
    EXPECT_TRUE(changed());
    std::filesystem::create_symlink("/etc/passwd", folder / "README");
    EXPECT_TRUE(changed());
    write(source / ".git/info/exclude", "build\n");
    write(folder / "build", "ignored");
    EXPECT_FALSE(changed());

    auto const report = json::decode(inspectAutomationWorkspace(forever, run->record())->report).value();
    EXPECT_EQ(report.textAt("head"), git(folder, { "rev-parse", "HEAD" }));
    EXPECT_EQ(*report.find("filesInspected"), json::Value(2));

    run->change([](RunRecord& record) { record.State = RunState::error; });
    EXPECT_EQ(errorText(inspectAutomationWorkspace(forever, run->record())),
        "The stopped workspace is not available for inspection");
}

} // namespace
} // namespace zelvik::runs
