#include "runs/run_store.h"

#include "runs/test_runs.h"

namespace zelvik::runs {
namespace {

using ::testing::ElementsAre;
using testing::errorText;
using ::testing::HasSubstr;
using ::testing::Not;
using ::testing::StartsWith;
using namespace std::chrono_literals;
namespace fs = std::filesystem;

struct RunStoreTest : TestRuns {
    // As a later process of the bridge sees them.
    std::map<std::string, std::string> restoredStates()
    {
        Runs later(config, diagnostics, nullptr, clock);
        std::map<std::string, std::string> states;
        for (auto const& record : later.codeAgents().list())
            states[record.ID] = record.State;
        nextNumber = later.codeAgents().nextRunNumber();
        return states;
    }

    void writeRecord(std::string const& folder, RunRecord const& record)
    {
        write(worktrees / folder / "run.json", json::encode(record));
    }

    std::uint64_t nextNumber = 0;
};

TEST_F(RunStoreTest, WritesTheRecordWithItsOwnKeys)
{
    auto const run = finishedRun();
    run->change([](RunRecord& record) {
        record.State = RunState::running;
        record.FinishedAt = {};
        record.Criteria = { { "c1", "It works" } };
        record.Report.emplace();
    });
    ASSERT_TRUE(runs.store.persistRunManifest(*run));
    auto const text = readFile(worktrees / "run-1/run.json").value();
    EXPECT_THAT(text, StartsWith("{\n  \"id\": \"run-1\",\n  \"workspace\": "));
    EXPECT_THAT(text, HasSubstr("\"finishedAt\": \"0001-01-01T00:00:00Z\""));
    EXPECT_THAT(text, HasSubstr("\"criteria\": null,\n    \"testsPassed\": false"));
    EXPECT_THAT(text, HasSubstr("\"ID\": \"c1\""));
    EXPECT_THAT(text, Not(HasSubstr("\"error\"")));
    EXPECT_EQ(git(worktrees / "run-1", { "status", "--porcelain" }), "");
    EXPECT_EQ(errorText(runs.store.persistRunManifest(*makeRun({ .ID = "run-2" }))), "run has no worktree");
}

TEST_F(RunStoreTest, LeavesTheProjectsOwnRunFileAlone)
{
    commit(source, "run.json", "{\"mine\": true}\n");
    auto const run = finishedRun();
    EXPECT_EQ(readFile(worktrees / "run-1/run.json").value(), "{\"mine\": true}\n");
    EXPECT_EQ(git(worktrees / "run-1", { "status", "--porcelain" }), "");

    // One that git ignores, in the user's own checkout.
    auto const other = repository("other");
    write(other / ".git/info/exclude", "*.json\n");
    write(other / "run.json", "{\"port\": 8080}");
    RunRecord const record { .ID = "run-2", .WorktreeDir = other, .Location = RunLocation::checkout };
    EXPECT_TRUE(runs.store.persistRunManifest(*makeRun(record)));
    EXPECT_EQ(readFile(other / "run.json").value(), "{\"port\": 8080}");
}

TEST_F(RunStoreTest, DoesNotWriteThroughALinkOfTheCodingTool)
{
    auto const run = finishedRun();
    write(home / "profile", "precious");
    fs::remove(worktrees / "run-1/run.json");
    fs::create_symlink(home / "profile", worktrees / "run-1/run.json");
    EXPECT_TRUE(runs.store.persistRunManifest(*run));
    EXPECT_EQ(readFile(home / "profile").value(), "precious");
    EXPECT_THAT(restoredStates(), ElementsAre(std::pair("run-1", "done")));
}

TEST_F(RunStoreTest, RestoresTheRunsOfEarlierProcesses)
{
    finishedRun("run-3");
    finishedRun("run-12", "work-12")->change([](RunRecord& record) { record.State = RunState::running; });
    ASSERT_TRUE(runs.store.persistRunManifest(*runs.codeAgents().get("run-12")));
    write(worktrees / "run-40/run.json", R"({"id": "run-40", "workt)"); // cut off by a crash
    EXPECT_THAT(restoredStates(), ElementsAre(std::pair("run-12", "stopped"), std::pair("run-3", "done")));
    EXPECT_EQ(nextNumber, 41) << "or the new run would delete the folder";
    EXPECT_THAT(readFile(worktrees / "run-12/run.json").value(), HasSubstr("\"state\": \"running\""));
}

TEST_F(RunStoreTest, DeletesExpiredRunsButNoFolderThatARecordMerelyNames)
{
    auto const expired = finishedRun("run-1");
    write(home / "thesis/chapter", "precious");
    RunRecord hostile { .ID = "run-2", .FinishedAt = clock.now(), .WorktreeDir = home / "thesis" };
    writeRecord("run-2", hostile);
    hostile.WorktreeDir = worktrees / "run-3/../../../thesis";
    writeRecord("run-3", hostile);
    writeRecord("run-4", { .ID = "run-18446744073709551615", .WorktreeDir = worktrees / "run-4" });
    writeRecord("thread-5-0",
        { .ID = "run-5",
            .FinishedAt = clock.now(),
            .WorktreeDir = worktrees / "thread-5-0",
            .Location = RunLocation::worktree });
    clock.advance(14 * 24h);
    EXPECT_TRUE(restoredStates().contains("run-1"));

    clock.advance(1s);
    EXPECT_THAT(restoredStates(), ElementsAre(std::pair("run-18446744073709551615", ""), std::pair("run-5", "")));
    EXPECT_EQ(nextNumber, 6);
    EXPECT_FALSE(fs::exists(worktrees / "run-1"));
    EXPECT_EQ(git(source, { "worktree", "list", "--porcelain" }).find("run-1"), std::string::npos);
    EXPECT_NE(git(source, { "branch", "--list", "work" }), "");
    EXPECT_EQ(readFile(home / "thesis/chapter").value(), "precious");
}

TEST_F(RunStoreTest, DiscardKeepsARunWhoseFolderIsStillThere)
{
    write(home / "thesis/chapter", "precious");
    runs.codeAgents().put(makeRun({ .ID = "run-9", .State = RunState::done, .WorktreeDir = home / "thesis" }));
    EXPECT_THAT(post("/code-agent/discard", R"({"RunID": "run-9"})"), StartsWith("500 {\"error\":"));
    EXPECT_TRUE(runs.codeAgents().get("run-9"));
    EXPECT_EQ(readFile(home / "thesis/chapter").value(), "precious");
}

TEST_F(RunStoreTest, DiscardsAFinishedRun)
{
    auto const run = finishedRun();
    auto const discard
        = [&](std::string const& id) { return post("/code-agent/discard", fmt::format(R"({{"runid": " {} "}})", id)); };
    EXPECT_EQ(discard("run-2"), "404 {\"error\":\"run not found\"}");
    EXPECT_EQ(post("/code-agent/discard", "", "GET"), "405 {\"error\":\"POST only\"}");
    EXPECT_THAT(post("/code-agent/discard", ""), StartsWith("400 {\"error\":\"bad JSON: "));

    run->change([](RunRecord& record) { record.State = RunState::running; });
    EXPECT_EQ(discard("run-1"), "409 {\"error\":\"stop the run before discarding it\"}");
    run->change([](RunRecord& record) {
        record.State = RunState::done;
        record.Location = RunLocation::worktree;
    });
    EXPECT_THAT(discard("run-1"), StartsWith("409 {\"error\":\"this turn belongs to a thread"));
    run->change([](RunRecord& record) { record.Location = ""; });
    EXPECT_EQ(discard("run-1"), "200 {\"discarded\":true}");
    EXPECT_FALSE(fs::exists(worktrees / "run-1"));
    EXPECT_EQ(discard("run-1"), "404 {\"error\":\"run not found\"}");
}

} // namespace
} // namespace zelvik::runs
