#include "builds/build_steps.h"
#include "builds/build_task.h"
#include "builds/test_builds.h"
#include "platform/child_process.h"

#include <latch>
#include <thread>

namespace zelvik::builds {
namespace {

using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using ::testing::StartsWith;

using Builds = TestBuilds;

constexpr char greets[] = "echo hello > greeting";

TEST_F(Builds, WorkUntilTheTestsPassAndTheReviewerIsSatisfied)
{
    tools.add("codex", { .script = R"(
        while [ ! -e "$HOME/watched" ]; do sleep 0.01; done
        echo turn >> "$HOME/turns"
        cat > "$HOME/task"
        case $(wc -l < "$HOME/turns") in
            1) echo bye > greeting ;;
            2) echo hello > greeting ;;
            *) echo hello, please > greeting ;;
        esac)" });
    reviews = { "VERDICT: MUST-FIX\n- [major] Say please" };
    cloud.script("/finished", { .body = "{}" });
    json::Object const skill { { "SkillID", 7 }, { "Name", "Manners" }, { "Body", "Be polite." }, { "Version", 1 } };
    auto const id
        = startBuild({ { "CheckSkillIDs", json::Array { 7 } }, { "GateSkillSnapshots", json::Array { skill } },
            { "TerminalResultCallbackURL", cloud.base() + "/finished" }, { "TerminalResultToken", "t" } });
    auto const watched = generations.registry.get(id)->subscribe();
    write(tools.home() / "watched", "");
    EXPECT_THAT(frameTypes(*watched.frames),
        ElementsAre("iteration", "test", "criterion",                // the test fails
            "iteration", "test", "criterion", "gate", "remediation", // the review asks for a change
            "iteration", "test", "criterion", "gate", "check", "report"));
    EXPECT_THAT(readFile(tools.home() / "task").value(), HasSubstr("\n- major: Say please\n"));

    auto const record = finished(id);
    EXPECT_EQ(record.State, "done") << record.Error;
    EXPECT_EQ(record.Task, "Add a greeting");
    EXPECT_EQ(git(source, { "show", record.Branch + ":greeting" }), "hello, please");
    EXPECT_THAT(record.Files, ElementsAre("greeting"));
    ASSERT_TRUE(record.Report);
    EXPECT_EQ(record.Report->GateVerdict, "pass");
    EXPECT_EQ(record.Report->GateReviewer, "claude");
    EXPECT_TRUE(record.Report->CheckOutcomes.at(0).Passed);
    EXPECT_EQ(record.Report->LifecycleEvidence.size(), 6u);
    EXPECT_THAT(readFile(record.WorktreeDir + ".json").value(),
        AllOf(HasSubstr(R"("state": "done")"), HasSubstr(R"("gateVerdict": "pass")")));
    EXPECT_THAT(cloud.requests("/finished").at(0).body, HasSubstr(R"("state":"done")"));
    EXPECT_THAT(call("GET", "/code-agent/attach?runId=" + id).body,
        AllOf(HasSubstr(R"(data: {"max":5,"n":1,"type":"iteration"})"), HasSubstr(R"("type":"remediation")"),
            EndsWith(generation::doneFrame)))
        << "a page that comes later misses no step";
}

TEST_F(Builds, AreNamedAfterTheUsersTask)
{
    tools.add("codex", { .script = greets });
    auto const record = finished(startBuild({ { "Task", " Greet people\n\nin the morning " } }));
    EXPECT_EQ(record.Task, "Greet people\n\nin the morning");
    EXPECT_THAT(record.Branch, StartsWith("zelvik-agent/add-a-greeting")) << "after the spec";
}

TEST_F(Builds, FailOnceTheToolHasSwitchedToAProtectedBranch)
{
    tools.add("codex", { .script = "git checkout -q -b develop; echo hello > greeting" });
    auto const record = finished(startBuild());
    EXPECT_EQ(record.State, "error");
    EXPECT_THAT(record.Error, EndsWith("changed its isolated worktree to protected branch \"develop\""));
    EXPECT_EQ(git(source, { "show", record.Branch + ":greeting" }), "hello");
}

TEST_F(Builds, ATestMayPrintANul)
{
    tools.add("codex", { .script = R"(case $(cat) in *"a test"*) echo hello ;; *) echo bye ;; esac > greeting)" });
    auto const record = finished(
        startBuild({ { "TestCmd", R"(printf 'a\000 test\n'; read -r text < greeting; [ "$text" = hello ])" } }));
    EXPECT_EQ(record.State, "done") << record.Error;
    EXPECT_EQ(record.Report->Iterations, 2);
}

TEST_F(Builds, AStopEndsEverythingThatATestHasStarted)
{
    tools.add("codex", { .script = greets });
    auto const id = startBuild({ { "TestCmd", "/bin/sleep 1000 & echo $! > child; wait" } });
    std::string child;
    while (!child.ends_with('\n')) {
        (void)forever.sleep(std::chrono::milliseconds(2));
        child = readFile(worktree(id) / "child").value_or("");
    }
    EXPECT_EQ(post("/code-agent/stop", { { "RunID", id } }), R"(200 {"stopped":true})");

    auto const record = finished(id);
    EXPECT_EQ(record.State, "stopped") << record.Error;
    EXPECT_EQ(record.Report->StopReason, "cancelled");
    EXPECT_EQ(git(source, { "show", record.Branch + ":greeting" }), "hello");
    EXPECT_THAT(argumentsOf(std::stoi(child)), IsEmpty());
}

TEST_F(Builds, ShutdownEndsABuildThatWaitsForItsJudge)
{
    tools.add("codex", { .script = greets });
    model->setScript([](testing::FakeAdapter::Turn& turn) { (void)turn.nextControl(); });
    auto const id = startBuild();
    while (model->requests().empty())
        (void)forever.sleep(std::chrono::milliseconds(2));
    codeAgent.stop();
    EXPECT_EQ(runs.codeAgents().get(id)->record().State, "stopped");
    EXPECT_THAT(readFile(worktree(id).native() + ".json").value(), HasSubstr(R"("state": "stopped")"));
    EXPECT_THAT(post("/code-agent/resume", { { "RunID", id } }), StartsWith("503 "));
    EXPECT_EQ(runs.codeAgents().get(id)->record().State, "stopped");
}

TEST_F(Builds, AFailingToolEndsTheBuildWithItsOutput)
{
    tools.add("codex",
        { .script = "while [ ! -e \"$HOME/go\" ]; do sleep 0.01; done; echo half > greeting; printf '%0700d' 0; "
                    "echo 'Now one can log in.'; echo 'usage limit reached'; exit 3" });
    auto const id = startBuild();
    std::string outcome;
    generations.registry.get(id)->bindRuntime(
        [](auto&&) {}, [&](auto&&, Result<> const& result) { outcome = result ? "completed" : result.error().text(); });
    write(tools.home() / "go", "");
    auto const record = finished(id);
    EXPECT_EQ(record.State, "error");
    EXPECT_EQ(
        record.Error, "codex: exit status 3: " + std::string(560, '0') + "Now one can log in.\nusage limit reached");
    EXPECT_EQ(record.ErrorCode, "rate_limit") << "the last line says why";
    EXPECT_EQ(outcome, record.Error) << "otherwise the session says that the build was completed";
    EXPECT_EQ(git(source, { "show", record.Branch + ":greeting" }), "half");
}

TEST_F(Builds, AToolMayWriteFromSeveralThreads)
{
    auto services = codeAgent.runServices();
    services.task.openCode = [](auto&&, auto&&, auto&&, auto const& emit) -> Result<> {
        std::latch together(4);
        std::vector<std::jthread> threads(4);
        for (auto& thread : threads)
            thread = std::jthread([&] {
                together.arrive_and_wait();
                for (int i = 0; i < 100; ++i)
                    emit("x");
            });
        threads.clear();
        return fail("crashed");
    };
    BuildServices const buildServices { services, completions, nullptr };
    runs::codeAgentRun run({ .ID = "run-1", .Workspace = source, .Cli = "opencode" }, {}, nullptr);
    auto const generation = generations.registry.registerGeneration("run-1", "opencode", nullptr);
    Build const build { buildServices, run, generation, {}, "main", {} };
    BuildSteps steps(forever, build);
    for (int i = 0; i < 50; ++i)
        ASSERT_EQ(testing::errorText(steps.deps().runAgent(forever, "Mend it", [](auto&&) {})),
            "opencode: crashed: " + std::string(400, 'x'));
}

TEST_F(Builds, AFailureBeforeTheFirstIterationIsSaved)
{
    tools.add("codex");
    commit(source, "package.json", "{}");
    write(source / "package.json", "{ }"); // so the source's dependencies may not fit the worktree
    auto const record = finished(startBuild());
    EXPECT_EQ(record.State, "error");
    EXPECT_THAT(record.Error, StartsWith("prepare branch-matched dependencies: "));
    EXPECT_THAT(output(record.ID), HasSubstr("\nerror: " + record.Error + "\n"));
    EXPECT_THAT(readFile(record.WorktreeDir + ".json").value(),
        AllOf(HasSubstr(R"("state": "error")"), HasSubstr("prepare branch-matched")));

    git(source, { "checkout", "--detach" });
    EXPECT_THAT(finished(startBuild()).Error, StartsWith("not a git repository (or detached HEAD): "));
}

TEST_F(Builds, SayFirstWhichPlannerHadToBeReplaced)
{
    auto const run = std::make_shared<runs::codeAgentRun>(runs::RunRecord { .ID = "run-1",
                                                              .Workspace = source,
                                                              .Cli = "codex",
                                                              .BaseBranch = "main",
                                                              .Branch = "work",
                                                              .State = "running" },
        runs::RunParameters {}, nullptr);
    auto const generation = generations.registry.registerGeneration("run-1", "codex", nullptr);
    auto const watched = generation->subscribe();
    Cancellation stop(forever);
    stop.cancel();
    runAutonomousBuild(stop.context(), { codeAgent.runServices(), completions, nullptr }, run,
        { .Planner = "cloud", .PlannerRequested = "local" }, generation);
    EXPECT_EQ(**watched.frames->pop(forever),
        R"(data: {"effective":"cloud","reason":"no local model is installed, so planning fell back to the hosted )"
        R"(model","requested":"local","type":"planner"})"
        "\n\n");
    EXPECT_EQ(run->record().State + run->record().Error, "stopped") << "a stop before the first iteration";
}

TEST_F(Builds, AreRecordedInTheirSession)
{
    using namespace airuntimeprotocol;
    tools.add("codex");
    auto const instance = testing::sampleProviderInstance("codex-desktop");
    auto const provider = std::make_shared<testing::FakeAdapter>(instance);
    EXPECT_TRUE(runtime.registry.Register(forever, provider));
    struct {
        testing::FakeAdapter::Script tool;
        char const* end;
    } const cases[] = {
        { [](testing::FakeAdapter::Turn& turn) {
             write(Path(turn.request.WorkingDirectory) / "greeting", "hello\n");
             turn.answer("Made it");
         },
            "status.changed completed" },
        { [](testing::FakeAdapter::Turn& turn) { turn.emit(EventKind::error, { .Message = "signed out" }); },
            "error coding_harness_failed" },
    };
    for (auto const& [tool, end] : cases) {
        provider->setScript(tool);
        auto const session = ledger->Admit({ 1, 1 },
            { .ClientRequestID = end, .Feature = "code", .Surface = "desktop", .ProviderInstanceID = instance.ID },
            instance);
        ASSERT_TRUE(session);
        finished(startBuild({ { "RuntimeSessionID", session->ID }, { "RuntimeSegmentID", session->SegmentID } }));
        auto const events = testing::outline(ledger->ListEvents({ 1, 1 }, session->ID, 0, 500).value());
        EXPECT_EQ(events.front(), "message.completed Add a greeting\nIt must be polite.");
        EXPECT_EQ(events.at(1), "plan.updated");
        EXPECT_EQ(events.back(), end);
    }
}

TEST_F(Builds, InTheSandboxUseItsToolAndStopIt)
{
    std::vector<std::string> calls;
    auto const startSandbox
        = [&](Context const&, runs::codeAgentRun const& run, EmitText const&) -> Result<SandboxTool> {
        calls.emplace_back("start");
        std::shared_ptr<void> const container(nullptr, [&](void*) { calls.emplace_back("stop"); });
        return [&, container, folder = run.record().runDir()](auto&&, auto&&, EmitText const& onLine) -> Result<> {
            calls.emplace_back("tool");
            write(Path(folder) / "greeting", "hello\n");
            write(Path(folder) / "package.json", "{}");
            onLine("edited");
            return {};
        };
    };
    builds::Builds sandboxed { { codeAgent.runServices(), completions, startSandbox }, localModels };
    api::RouteTable sandboxedRoutes;
    sandboxed.registerRoutes(sandboxedRoutes);
    std::swap(routes, sandboxedRoutes);
    write(home / "store", "the user's");
    testing::addProgram(bin() / "npm", fmt::format("/bin/ln {} package", (home / "store").native()));
    auto const record = finished(startBuild({ { "Transport", " Local-Sandbox" } })); // "codex" is not installed here
    EXPECT_EQ(record.State, "done") << record.Error;
    EXPECT_THAT(record.Files, ElementsAre("greeting", "package", "package.json"));
    EXPECT_EQ(std::filesystem::hard_link_count(home / "store"), 1) << "the container could change the user's file";
    EXPECT_THAT(output(record.ID), HasSubstr("edited\n"));
    EXPECT_THAT(calls, ElementsAre("start", "tool", "stop"));
    EXPECT_THAT(post("/code-agent/resume", { { "RunID", record.ID } }), StartsWith("200 "));
    EXPECT_EQ(finished(record.ID).State, "done");
    EXPECT_TRUE(config.change([](Config& changed) { changed.sandbox_max_concurrent = 1; }));
    runs.codeAgents().get(record.ID)->change([](runs::RunRecord& changed) { changed.State = "running"; });
    EXPECT_THAT(refusal("/code-agent/build", request({ { "Transport", "local-sandbox" } })),
        StartsWith("429 the sandbox is already running 1 task(s)"));
}

TEST_F(Builds, RefuseWhatTheyCannotDo)
{
    tools.add("codex");
    struct {
        json::Object change;
        char const* reply;
    } const cases[] = {
        { { { "Spec", " \n" } }, "400 spec is required" },
        { { { "Criteria", json::Array {} } }, "400 at least one acceptance criterion is required" },
        { { { "Cli", "gemini" } }, "400 unsupported cli: gemini (expected claude, codex, cursor, or" },
        { { { "Cli", "opencode" } }, "400 select a model for the opencode engine" },
        { { { "Cli", "claude" } }, "400 claude CLI not found" },
        { { { "BaseBranch", " --no-checkout" } }, "400 a branch name must not begin" },
        { { { "Workspace", "" } }, "400 workspace is required (supply Workspace or RepoURL)" },
        { { { "Workspace", "/no/such" } }, "400 workspace not found: /no/such" },
        { { { "Transport", "Docker" } }, "400 unsupported transport: Docker" },
        { { { "Planner", "opencode" } }, "400 the opencode planner needs an OpenRouter model and key" },
        { { { "RepoURL", "file:///etc" } }, "400 enter a valid git URL" },
        { { { "Execution", json::Object { { "ProtocolVersion", 1 } } } }, "400 unsupported bridge" },
    };
    for (auto const& [change, reply] : cases)
        EXPECT_THAT(refusal("/code-agent/build", request(change)), StartsWith(reply));
    auto const failedClone
        = refusal("/code-agent/build", request({ { "RepoURL", "https://ada:pa55@git.example/missing.git" } }));
    EXPECT_THAT(failedClone, AllOf(StartsWith("502 git clone failed: "), Not(HasSubstr("pa55"))));
    EXPECT_THAT(runs.codeAgents().list(), IsEmpty());
    EXPECT_EQ(finished(startBuild({ { "Cli", " CODEX " } })).ID, "run-1") << "a refused request uses up no number";
}

} // namespace
} // namespace zelvik::builds
