#include "builds/test_builds.h"
#include "lib/sealedbox/test_seal.h"

#include <future>

namespace zelvik::builds {
namespace {

using ::testing::AllOf;
using ::testing::HasSubstr;
using ::testing::StartsWith;

struct Resume : TestBuilds {
    json::Object caps(int iterations, int seconds)
    {
        return { { "Caps", json::Object { { "MaxIterations", iterations }, { "MaxWallClockSecs", seconds } } } };
    }
    std::string resume(json::Object more)
    {
        more.insert({ "RunID", id });
        return post("/code-agent/resume", more);
    }

    std::string id = "run-1";
};

TEST_F(Resume, ContinuesWithANoteInTheSameWorktree)
{
    tools.add("codex", { .script = "echo bye > greeting" });
    auto const first = finished(startBuild({ { "Caps", caps(1, 600)["Caps"] } }));
    EXPECT_FALSE(first.Report->TestsPassed);

    tools.add("codex", { .script = R"(read -r text < greeting; echo "hello after $text" > greeting; cat)" });
    EXPECT_THAT(resume({ { "ContinuationContext", "Say hello." } }),
        StartsWith(
            fmt::format(R"(200 {{"branch":"{}","conversationId":0,"id":"run-1","state":"running")", first.Branch)));
    auto const second = finished(id);
    EXPECT_EQ(second.State, "done") << second.Error;
    EXPECT_EQ(second.Report->GateVerdict, "pass");
    EXPECT_EQ(git(source, { "show", second.Branch + ":greeting" }), "hello after bye");
    EXPECT_THAT(output(id),
        AllOf(
            StartsWith("Resuming on the existing worktree (branch "), HasSubstr("It must be polite.\n\nSay hello.\n")));
}

TEST_F(Resume, EndsAtItsTimeLimitOrWhenItIsStopped)
{
    tools.add("codex", { .script = "echo bye > greeting" });
    finished(startBuild({ { "Caps", caps(1, 600)["Caps"] } }));
    tools.add("codex", { .script = "exec sleep 1000" });
    EXPECT_THAT(resume({ { "Runtime", caps(3, 1) } }), StartsWith("200 "));
    auto const record = finished(id);
    EXPECT_EQ(record.State, "stopped") << record.Error;
    EXPECT_EQ(record.Report->StopReason, "time_limit");
    EXPECT_THAT(resume({ { "Runtime", caps(3, 0) } }), StartsWith("200 "));
    EXPECT_EQ(finished(id).Report->StopReason, "time_limit") << "also while it is still preparing";

    EXPECT_THAT(resume({}), StartsWith("200 "));
    EXPECT_EQ(post("/code-agent/stop", { { "RunID", id } }), R"(200 {"stopped":true})");
    EXPECT_EQ(finished(id).State, "stopped");
}

// Whoever could not judge or review may be able to later. The coding tool has nothing to do with that.
TEST_F(Resume, GoesOnWithTheModelThatCouldNotWork)
{
    tools.add("codex", { .script = "echo turn >> \"$HOME/turns\"; echo hello > greeting" });
    for (std::string const role : { "judge", "review" }) {
        (void)removeAll(tools.home() / "turns");
        model->setScript([&](testing::FakeAdapter::Turn& turn) {
            if (!turn.request.RequestID.starts_with("lifecycle:" + role))
                return turn.answer(answer(turn.request));
            turn.emit(airuntimeprotocol::EventKind::error, { .Message = "HTTP 429", .Code = "rate_limited" });
        });
        id = startBuild();
        auto const first = finished(id);
        EXPECT_EQ(first.State, "error");
        EXPECT_EQ(first.Error,
            fmt::format(
                "Fake provider{} could not {} the changes: HTTP 429", role == "judge" ? " (model-a)" : "", role));
        EXPECT_EQ(first.ErrorCode, "rate_limit");
        EXPECT_EQ(first.Report->ResumeAt, role);
        EXPECT_EQ(git(source, { "show", first.Branch + ":greeting" }), "hello");

        model->setScript([this](testing::FakeAdapter::Turn& turn) { turn.answer(answer(turn.request)); });
        EXPECT_THAT(resume({}), StartsWith("200 "));
        auto const second = finished(id);
        EXPECT_EQ(second.State + second.ErrorCode, "done") << second.Error;
        EXPECT_EQ(second.Report->GateVerdict, "pass");
        EXPECT_EQ(readFile(tools.home() / "turns").value(), "turn\n") << "the tool was sent to work for nothing";
    }
}

TEST_F(Resume, MakesUpForChecksThatCouldNotRun)
{
    tools.add("codex", { .script = "echo hello > greeting" });
    id = startBuild({ { "CheckSkillIDs", json::Array { 7 } } });
    EXPECT_EQ(finished(id).Report->ResumeAt, "checks") << "nobody knows this skill";

    cloud.service.change([](testing::Workspace& workspace) {
        workspace.skills = { { .ID = 7, .Name = "Manners", .Key = "manners", .Body = "Be polite." } };
    });
    EXPECT_THAT(resume({}), StartsWith("200 "));
    auto const report = *finished(id).Report;
    EXPECT_TRUE(report.CheckOutcomes.at(0).Passed) << report.CheckOutcomes.at(0).Reason;
    EXPECT_EQ(report.GateVerdict + " by " + report.GateReviewer, "pass by claude");
}

TEST_F(Resume, TellsTheToolWhatIsStillOpen)
{
    tools.add("codex", { .script = "echo bye > greeting" });
    finished(startBuild({ { "Caps", caps(1, 600)["Caps"] } }));
    tools.add("codex", { .script = R"(cat > "$HOME/task"; echo hello > greeting)" });
    EXPECT_THAT(resume({}), StartsWith("200 "));
    EXPECT_EQ(finished(id).State, "done");
    EXPECT_THAT(readFile(tools.home() / "task").value(),
        AllOf(HasSubstr("This build was resumed."), HasSubstr("\nTEST STATUS: FAILED\n")));
}

// As after "kill -9": the record says that the build is running, git was interrupted, and nothing is committed.
TEST_F(Resume, ContinuesABuildOfAKilledBridge)
{
    auto const folder = runs.worktrees.setupWorktree(forever, source, "work", "main", id).value();
    runs::codeAgentRun const killed({ .ID = id,
                                        .Workspace = source,
                                        .Cli = "codex",
                                        .BaseBranch = "main",
                                        .Branch = "work",
                                        .State = "running",
                                        .Mode = "autonomous",
                                        .WorktreeDir = folder,
                                        .Spec = "Add a greeting",
                                        .Criteria = { { "c1", "It greets" } },
                                        .Planner = "claude",
                                        .PlannerModel = "model-a",
                                        .Report = runs::buildReport { .TestsPassed = true } },
        {}, nullptr);
    ASSERT_TRUE(runs.store.persistRunManifest(killed));
    write(folder / "draft", "unsaved");
    write(folder / git(folder, { "rev-parse", "--git-path", "index.lock" }), "");

    tools.add("codex", { .script = "echo hello > greeting" });
    EXPECT_EQ(finished(startBuild()).ID, "run-2") << "run-1 is taken";
    EXPECT_THAT(resume({}), StartsWith("409 ")) << "nothing is saved yet";
    runs.recoverRuns(forever);
    EXPECT_EQ(runs.codeAgents().get(id)->record().Report->StopReason, "interrupted");
    EXPECT_THAT(resume({}), StartsWith("200 "));
    auto const record = finished(id);
    EXPECT_EQ(record.State, "done") << record.Error;
    EXPECT_EQ(git(source, { "show", "work:draft" }), "unsaved");
}

TEST_F(Resume, KnowsTheEngineOfABuildFromBeforeARestart)
{
    tools.add("opencode");
    for (auto const& [name, provider] : { std::pair("llama", "local"), { "anthropic/opus", "subscription" } }) {
        auto const folder = runs.worktrees.setupWorktree(forever, source, "work", "main", id).value();
        auto const run = std::make_shared<runs::codeAgentRun>(runs::RunRecord { .ID = id,
                                                                  .Workspace = source,
                                                                  .Cli = "opencode",
                                                                  .Branch = "work",
                                                                  .State = "stopped",
                                                                  .Mode = "autonomous",
                                                                  .WorktreeDir = folder,
                                                                  .Report = runs::buildReport { .GateVerdict = "pass" },
                                                                  .Model = name,
                                                                  .CLIModel = name },
            runs::RunParameters {}, nullptr);
        runs.codeAgents().put(run);
        EXPECT_THAT(resume({}), StartsWith("200 "));
        EXPECT_EQ(finished(id).Model, name);
        EXPECT_EQ(run->record().Report->GateVerdict, "") << "the engine has failed, so the earlier one doesn't count";
        EXPECT_EQ(run->parameters().engineProvider, provider);
    }
}

TEST_F(Resume, LeavesNoOpenedCredentialBehindAtShutdown)
{
    auto const key = Keypair::Generate().value();
    auto services = codeAgent.runServices();
    services.sealKey = &key;
    builds::Builds withKey { { services, completions, nullptr }, localModels };
    api::RouteTable routesWithKey;
    withKey.registerRoutes(routesWithKey);
    std::swap(routes, routesWithKey);

    tools.add("codex", { .script = "cp \"$CODEX_HOME/auth.json\" greeting" });
    auto const record = finished(startBuild({ { "SubscriptionCredentialType", "codex_auth_json" },
        { "SubscriptionSealedCredential", testing::sealFor(key, R"({"token":"t"})") } }));
    EXPECT_THAT(record.Files, ::testing::ElementsAre("greeting")) << record.Error;
    codeAgent.stop();
    EXPECT_THAT(resume({}), StartsWith("503 "));
    EXPECT_TRUE(runs.codeAgents().get(id)->credentials.current().subscriptionEnv.empty());
}

TEST_F(Resume, RefusesWhatItCannotContinue)
{
    tools.add("codex", { .script = "echo hello > greeting" });
    EXPECT_EQ(refusal("/code-agent/resume", { { "RunID", id } }), "404 run not found");
    auto const finishedBuild = finished(startBuild());
    auto const run = runs.codeAgents().get(id);
    auto const inspected = json::decode(call("GET", "/code-agent/runs?inspectRunId=" + id).body).value();
    std::string const fingerprint((*inspected.find("runs")->array())[0].textAt("workspaceFingerprint"));
    auto const limits = caps(1, 60);

    struct {
        void (*change)(runs::RunRecord&);
        json::Object request;
        char const* reply;
    } const cases[] = {
        { [](auto& record) { record.State = "running"; }, {}, "409 run is already in progress" },
        { [](auto& record) { record.State = "stopped"; }, { { "AutomationReview", true } },
            "409 The previous build must finish before review starts" },
        { [](auto&) {}, { { "ContinuationAttemptID", 5 }, { "Runtime", limits } },
            "409 The retained workspace changed since inspection." },
        { [](auto&) {}, { { "ContinuationAttemptID", 5 }, { "ExpectedWorkspaceFingerprint", fingerprint } },
            "400 approved continuation runtime limits are required" },
        { [](auto& record) { record.Mode = "simple"; }, {}, "400 only autonomous builds can be resumed" },
        { [](auto& record) { record.WorktreeDir += "-gone"; }, {}, "400 the run's worktree is no longer" },
        { [](auto&) {}, { { "ContinuationContext", std::string((128 << 10) + 1, 'x') } },
            "400 continuation context is too large" },
        { [](auto& record) { record.Cli = "cursor"; }, {}, "400 cursor" },
        { [](auto& record) { record.SubscriptionNeeded = true; }, {},
            "400 the personal subscription authorization is no longer available; start a new build" },
    };
    for (auto [change, request, reply] : cases) {
        run->change(change);
        auto const before = json::encode(run->record());
        request["RunID"] = id;
        EXPECT_THAT(refusal("/code-agent/resume", request), StartsWith(reply));
        EXPECT_EQ(json::encode(run->record()), before);
        run->change([&](runs::RunRecord& record) { record = finishedBuild; });
    }

    json::Object const attempt { { "ContinuationAttemptID", 5 }, { "ExpectedWorkspaceFingerprint", fingerprint },
        { "Runtime", limits } };
    auto sameTime = std::async(std::launch::async, [&] { return resume(attempt); });
    EXPECT_THAT(resume(attempt), StartsWith("200 "));
    EXPECT_THAT(sameTime.get(), StartsWith("200 "));
    EXPECT_EQ(finished(id).State, "done");
    EXPECT_EQ(resume(attempt), R"(200 {"id":"run-1","state":"done"})") << "a repeated attempt does nothing";
}

} // namespace
} // namespace zelvik::builds
