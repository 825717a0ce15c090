/*
 * Runs the loop of an autonomous build against scripted steps and checks their order, the frames,
 * the tasks given to the tool and the final report. ScriptedBuild fills the loop's dependencies
 * with functions that log each call and take their answers from queues, falling back to success. A
 * test fills the queues or replaces a step, then runs the loop once or more; log and frames grow
 * from run to run. Tests of resuming hand the report of one such build to another. To compare how
 * builds end, outline() turns a report into one short line.
 */
#include "builds/autonomous_loop.h"

#include "base/text.h"

#include <gmock/gmock.h>

namespace zelvik::builds {
namespace {

using ::testing::AllOf;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::Not;

Result<> const agentFailure = fail("codex: 401");
Result<std::string> const noDiff = fail("disk full");
// The status code in the text matters: a failed review with this error is expected to be announced
// as a rate limit.
Error const rateLimit("Claude Code could not do it: HTTP 429");
// A review that did take place and asks for a change. The next task is expected to list its
// finding as "- major: Say please".
lifecycle::reviewResult const mustFix { .Verdict = "must-fix", .Findings = { { "major", "Say please" } } };
// Has a failure and no verdict, unlike mustFix. The loop still shows the gate as must-fix, but
// ends with an error instead of sending the tool back to work.
lifecycle::reviewResult const noReview { .Reviewer = "codex", .Failure = rateLimit };
// A check that did not run leaves the build to be resumed at the checks, whereas one that ran and
// failed does not.
runs::checkSkillOutcome const notRun { .SkillID = 7, .Reason = "offline", .NotRun = true };

// A build whose steps succeed, unless a test says otherwise. Each call and each frame is one entry of `log`.
struct ScriptedBuild {
    // The steps capture `this`, so a ScriptedBuild has to stay where it was made: the steps of a
    // copy would still use the queues and the log of the first.
    ScriptedBuild()
    {
        deps.runAgent = [this](Context const&, std::string const& task, EmitText const&) {
            tasks.push_back(task);
            log.emplace_back("agent");
            return next(agent, Result<>());
        };
        deps.runCmd = [this](Context const&, Path const& folder, std::string const& command) {
            EXPECT_EQ(folder, "/work tree");
            log.push_back(command);
            // Every command other than "make" takes its result from `tests`. Both branches of the
            // condition are members, so next() shortens the queue itself and not a copy.
            return runs::ShellResult { command + " says hello\n", next(command == "make" ? builds : tests, true) };
        };
        deps.snapshot = [this](Context const&) {
            log.emplace_back("snapshot");
            // The judge expects exactly this diff, so a test that scripts another one has to end
            // before the judgement.
            return next(snapshots, Result<std::string>("the diff"));
        };
        deps.judge = [this](auto&&, auto&&, auto const& criteria, auto const& diff, auto const& verification) {
            EXPECT_EQ(diff, "the diff");
            judged = verification;
            log.emplace_back("judge");
            lifecycle::judgeResult result;
            // A failed judgement takes nothing from `statuses`: its criteria are all unmet, and
            // the scripted ones wait for the next judgement that succeeds.
            if (next(judgeFails, false))
                result.Failure = rateLimit;
            for (auto const& [id, text] : criteria)
                result.Criteria.push_back(
                    { id, text, result.Failure ? "unmet" : next(statuses, std::string("met")), "because" });
            return result;
        };
        deps.review = [this](auto&&...) {
            log.emplace_back("review");
            return next(reviews, lifecycle::reviewResult { .Verdict = "pass", .Reviewer = "codex" });
        };
        deps.checks = [this](auto&&...) {
            log.emplace_back("checks");
            // The check fails by default, and a build still ends with gate=pass and nothing to
            // resume: a failed check does not send the tool back to work.
            return next(checks, std::vector<runs::checkSkillOutcome> { { 7, false, "no" } });
        };
        // Each report replaces the one before, so only the latest can be found, as after a kill.
        deps.keepReport = [this](runs::buildReport const& report) { kept = report; };
    }

    // The first of the scripted results, if any is left.
    template <class T>
    static T next(std::vector<T>& scripted, T otherwise)
    {
        // A script needs to list only the first answers. With tests = { false }, the first test
        // run fails and all later ones pass.
        if (scripted.empty())
            return otherwise;
        // Has to be a T and not auto: front() of a vector<bool> returns a proxy for the element,
        // which the erase on the next line would invalidate.
        T const result = scripted.front();
        scripted.erase(scripted.begin());
        return result;
    }

    runs::buildReport run() { return runToEnd().report; }
    BuildEnd runToEnd(runs::buildReport earlier = {})
    {
        auto const onFrame = [this](json::Object frame) {
            // Reads the type from a copy, as the next line moves the frame away.
            log.push_back("<" + std::string(json::Value(frame).textAt("type")) + ">");
            frames.push_back(json::encode(json::Value(std::move(frame))));
        };
        return autonomousLoop(
            context, request, deps, std::move(earlier), onFrame, [this](std::string_view text) { said += text; });
    }

    // Declared before `context`, which is made from it: members are initialized in the order of
    // their declaration.
    Cancellation stop { Context::background() };
    // Tests may replace it by one with a time limit before they run the build.
    Context context = stop.context();
    // The blanks around the spec are there to be trimmed. With these caps a build has at most
    // three iterations, one of which may follow a must-fix review.
    runs::codeAgentBuildRequest request { .Workspace = "/work tree",
        .Spec = " Add a greeting. ",
        .Criteria = { { "c1", "It greets" }, { "c3", "It is polite" } },
        .TestCmd = "make test",
        .BuildCmd = "make",
        .Caps = { .MaxIterations = 3, .MaxReviewRemediations = 1 } };
    // Refers into `request`, so it has to be declared after it.
    std::int64_t& maxIter = request.Caps.MaxIterations;
    autoBuildDeps deps;

    std::vector<Result<>> agent;
    std::vector<Result<std::string>> snapshots;
    std::vector<bool> builds;
    std::vector<bool> tests;
    // Each judgement that succeeds takes one per criterion, so six last for three iterations with
    // the two criteria above.
    std::vector<std::string> statuses; // criterion by criterion
    std::vector<bool> judgeFails;
    std::vector<lifecycle::reviewResult> reviews;
    std::vector<std::vector<runs::checkSkillOutcome>> checks;

    std::vector<std::string> log;
    std::vector<std::string> tasks;
    std::vector<std::string> frames;
    std::string judged;
    std::string said;
    runs::buildReport kept; // as it would be found after a kill
};

// Such as "iterations=1 gate=pass", with whatever else says how the build has ended.
std::string outline(runs::buildReport const& report)
{
    // The count is always shown, the rest only if it says something, so that a plain end such as
    // "iterations=3" also proves that there was no gate, stop or error.
    auto line = fmt::format("iterations={}", report.Iterations);
    auto const add = [&](char const* name, std::string const& value) {
        if (!value.empty())
            line += fmt::format(" {}={}", name, value);
    };
    add("gate", report.GateVerdict);
    add("remediations", report.ReviewRemediations ? std::to_string(report.ReviewRemediations) : "");
    // Says only that there are outcomes, not whether the checks passed.
    add("checks", report.CheckOutcomes.empty() ? "" : "run");
    add("stopped", report.Stopped ? report.StopReason : "");
    add("error", report.AgentError);
    add("resume", report.ResumeAt);
    add("results", report.Outdated ? "outdated" : "");
    return line;
}

// Snapshots are taken before the commands and again after them, since the commands may change
// files too. The checks come last, once the gate has passed.
TEST(AutonomousLoop, AnIterationTakesItsStepsInOrder)
{
    ScriptedBuild build;
    EXPECT_EQ(outline(build.run()), "iterations=1 gate=pass checks=run");
    EXPECT_THAT(build.log,
        ElementsAre("<iteration>", "agent", "snapshot", "make", "<test>", "make test", "<test>", "snapshot", "judge",
            "<criterion>", "<criterion>", "review", "<gate>", "checks", "<check>", "<report>"));
    // The judge gets both commands in one text, with the output trimmed and a blank line between
    // them.
    EXPECT_EQ(build.judged,
        "BUILD COMMAND: make\nBUILD STATUS: PASSED\nBUILD OUTPUT:\nmake says hello\n\n"
        "TEST COMMAND: make test\nTEST STATUS: PASSED\nTEST OUTPUT:\nmake test says hello");
    EXPECT_THAT(build.tasks.at(0),
        AllOf(HasSubstr("\n\nSPEC:\nAdd a greeting.\n\nACCEPTANCE CRITERIA:\n- It greets\n- It is polite\n"),
            Not(HasSubstr("This is iteration"))));
}

TEST(AutonomousLoop, EndsAsItsStepsDecide)
{
    // The scripts are lambdas without captures, as they have to convert to function pointers. What
    // they need they get through the build.
    struct {
        char const* name;
        void (*script)(ScriptedBuild&);
        char const* end;
    } const cases[] = {
        { "a criterion stays unmet", [](auto& b) { b.statuses.assign(6, "unmet"); }, "iterations=3" },
        { "a status other than met",
            [](auto& b) {
                // Only the exact status "met" counts, so the capital letter leaves the second
                // criterion unmet.
                b.statuses = { "met", "Met" }, b.maxIter = 1;
            },
            "iterations=1" },
        { "the build fails", [](auto& b) { b.builds = { false }, b.maxIter = 1; }, "iterations=1" },
        { "the tests fail once", [](auto& b) { b.tests = { false }; }, "iterations=2 gate=pass checks=run" },
        { "there are no criteria", [](auto& b) { b.request.Criteria.clear(); }, "iterations=3" },
        { "no iteration is allowed, and the build was stopped",
            [](auto& b) {
                // Without any iteration the loop still has to report that the build was stopped.
                b.maxIter = 0;
                b.stop.cancel();
            },
            "iterations=0 stopped=cancelled" },
        { "the tool fails", [](auto& b) { b.agent = { agentFailure }; }, "iterations=1 error=codex: 401" },
        { "its work can't be committed", [](auto& b) { b.snapshots = { noDiff }; },
            "iterations=1 error=snapshot build changes: disk full" },
        { "what the tests leave can't be committed",
            [](auto& b) {
                // The first snapshot, of the tool's work, succeeds. The second, after the
                // commands, fails and has an error text of its own.
                b.snapshots = { "diff", noDiff };
            },
            "iterations=1 error=snapshot tested changes: disk full" },
        { "the review asks for one change", [](auto& b) { b.reviews = { mustFix }; },
            "iterations=2 gate=pass remediations=1 checks=run" },
        { "the review is never satisfied", [](auto& b) { b.reviews.assign(9, mustFix); },
            "iterations=2 gate=must-fix remediations=1 checks=run" },
        { "no iteration is left for the remediation", [](auto& b) { b.reviews = { mustFix }, b.maxIter = 1; },
            "iterations=1 gate=must-fix checks=run" },
        { "fewer than no remediations",
            [](auto& b) {
                // A negative cap counts as zero: the first must-fix ends the build.
                b.request.Caps.MaxReviewRemediations = -3;
                b.reviews = { mustFix };
            },
            "iterations=1 gate=must-fix checks=run" },
        { "more than ten remediations",
            [](auto& b) {
                // The cap is cut to 10. The first iteration and ten remediations make 11, well
                // below the 50 iterations allowed, so it is this cap that ends the build.
                b.request.Caps.MaxReviewRemediations = 25;
                b.reviews.assign(99, mustFix);
                b.maxIter = 50;
            },
            "iterations=11 gate=must-fix remediations=10 checks=run" },
        { "stopped before it begins", [](auto& b) { b.stop.cancel(); }, "iterations=0 stopped=cancelled" },
        { "no time at all", [](auto& b) { b.context = b.context.withTimeout({}); }, "iterations=0 stopped=time_limit" },
        { "stopped while the tool works",
            [](auto& b) {
                // The tool fails because it was stopped, so the report names the stop and not the
                // tool's error.
                b.deps.runAgent = [&b](auto&&...) {
                    b.stop.cancel();
                    return agentFailure;
                };
            },
            "iterations=1 stopped=cancelled" },
        { "stopped during the last judgement",
            [](auto& b) {
                b.maxIter = 1;
                // The answer comes after the stop and doesn't count: although this was the last
                // iteration, the report says to resume at the judge.
                b.deps.judge = [&b](auto&&...) {
                    b.stop.cancel();
                    return lifecycle::judgeResult { { { .ID = "c1", .Status = "unmet" } } };
                };
            },
            "iterations=1 stopped=cancelled resume=judge" },
        { "out of time during the last judgement",
            [](auto& b) {
                b.maxIter = 1;
                // The judge below sleeps until this second is up. Its failure is then put down to
                // the time limit and not reported as an error.
                b.context = b.context.withTimeout(std::chrono::seconds(1));
                b.deps.judge = [&b](auto&&...) {
                    (void)b.context.sleep(std::chrono::hours(1));
                    return lifecycle::judgeResult { .Failure = rateLimit };
                };
            },
            "iterations=1 stopped=time_limit resume=judge" },
        { "stopped during the review",
            [](auto& b) {
                // The must-fix arrives after the stop, so it becomes neither a gate verdict nor a
                // remediation, and the review is to be repeated.
                b.deps.review = [&b](auto&&...) {
                    b.stop.cancel();
                    return mustFix;
                };
            },
            "iterations=1 stopped=cancelled resume=review" },
        { "no model can judge", [](auto& b) { b.judgeFails = { true }; },
            "iterations=1 error=Claude Code could not do it: HTTP 429 resume=judge" },
        { "no model can review", [](auto& b) { b.reviews = { noReview }; },
            "iterations=1 gate=must-fix error=Claude Code could not do it: HTTP 429 resume=review" },
        { "a check can't run", [](auto& b) { b.checks = { { notRun } }; },
            "iterations=1 gate=pass checks=run resume=checks" },
        { "the tool fails after changes were judged",
            [](auto& b) {
                // Leads to a second iteration, in which the tool fails. The criteria in the report
                // were judged in the first, hence "outdated".
                b.tests = { false };
                b.agent = { {}, agentFailure };
            },
            "iterations=2 error=codex: 401 results=outdated" },
        { "the second judge fails",
            [](auto& b) {
                b.tests = { false };
                // The first judgement succeeds and the failed tests cause another iteration. It is
                // the second judgement that fails.
                b.judgeFails = { false, true };
            },
            "iterations=2 error=Claude Code could not do it: HTTP 429 resume=judge" },
        { "the second review fails",
            [](auto& b) {
                // The first review uses up the only remediation. The second could not take place,
                // so the build ends with an error and can resume there.
                b.reviews = { mustFix, noReview };
            },
            "iterations=2 gate=must-fix remediations=1 error=Claude Code could not do it: HTTP 429 resume=review" },
    };
    for (auto const& [name, script, end] : cases) {
        ScriptedBuild build;
        script(build);
        EXPECT_EQ(outline(build.run()), end) << name;
        // However a build ends, the report is the last frame.
        EXPECT_EQ(build.log.back(), "<report>") << name;
    }
}

TEST(AutonomousLoop, WhoeverWatchesLearnsWhyNobodyCouldJudgeOrReview)
{
    ScriptedBuild build;
    build.judgeFails = { true };
    build.run();
    // The criteria are shown even if nobody could judge them, as unmet, and a warning gives the
    // cause.
    EXPECT_THAT(build.frames, Contains(R"({"id":"c1","reason":"because","status":"unmet","type":"criterion"})"));
    EXPECT_THAT(build.frames, Contains(R"({"message":"Claude Code could not do it: HTTP 429","type":"warning"})"));

    // The failure scripted above is used up, so this second run gets past the judge to the review.
    // The frames of both runs are in the same list.
    build.reviews = { noReview };
    build.run();
    EXPECT_THAT(build.frames,
        Contains(R"({"degraded":false,"findings":"","reviewer":"codex","type":"gate","verdict":"must-fix"})"));
    EXPECT_THAT(
        build.frames, Contains(HasSubstr("Code review paused: the review model (codex) reported a rate limit")));
}

TEST(AutonomousLoop, NamesTheCommandThatDidNotEndInTime)
{
    ScriptedBuild build;
    build.context = build.context.withTimeout(std::chrono::seconds(1));
    // The first command, the build, uses up all the time, so the warning has to name "make" and
    // not the test command.
    build.deps.runCmd = [&](Context const& context, auto&&...) {
        (void)context.sleep(std::chrono::hours(1));
        return runs::ShellResult();
    };
    EXPECT_EQ(outline(build.run()), "iterations=1 stopped=time_limit");
    EXPECT_THAT(build.frames, Contains(R"({"message":"The time was up during: make","type":"warning"})"));
}

// The report is kept before each step. After a kill, a build goes on as after a stop.
TEST(AutonomousLoop, KeepsWhereAKilledBuildGoesOn)
{
    ScriptedBuild build;
    // Forces a second iteration, in which the results of the first are still in the report.
    build.tests = { false };
    std::vector<std::string> found;
    auto const recordKept = [&](auto const& step) {
        // Captures `step` by copy, because the wrapper then replaces the very function that `step`
        // refers to. By reference it would call itself without end.
        return [&, step](auto&&... arguments) {
            found.push_back(outline(build.kept));
            return step(std::forward<decltype(arguments)>(arguments)...);
        };
    };
    build.deps.runAgent = recordKept(build.deps.runAgent);
    build.deps.judge = recordKept(build.deps.judge);
    build.deps.review = recordKept(build.deps.review);
    build.run();
    // In iteration 2 the results are outdated until the judge has spoken again, so the mark is
    // gone by the time of the review.
    EXPECT_THAT(found,
        ElementsAre("iterations=1", "iterations=1 resume=judge", "iterations=2 results=outdated",
            "iterations=2 resume=judge results=outdated", "iterations=2 resume=review"));
}

TEST(AutonomousLoop, TheNextTaskSaysWhatIsMissing)
{
    ScriptedBuild build;
    build.tests = { false };
    build.statuses = { "met", "unmet" };
    // Iteration 1 fails its tests and never gets to a review. Iterations 2 and 3 take these two,
    // and iteration 4 gets the default pass, which makes four tasks.
    build.reviews = { mustFix, lifecycle::reviewResult { .Verdict = "must-fix" } };
    build.request.Caps.MaxReviewRemediations = 5;
    build.maxIter = 4;
    build.run();
    ASSERT_EQ(build.tasks.size(), 4u);
    EXPECT_THAT(build.tasks[1],
        AllOf(HasSubstr("\nThis is iteration 2. Previous attempt did not fully pass.\n"
                        "Still unmet:\n- It is polite (because)\n\nLatest test output:\nBUILD COMMAND: make\n"),
            EndsWith("TEST STATUS: FAILED\nTEST OUTPUT:\nmake test says hello\n")));
    // Everything was met this time, so the task has the test output and the findings but no list
    // of unmet criteria.
    EXPECT_THAT(build.tasks[2],
        AllOf(Not(HasSubstr("Still unmet")), HasSubstr("TEST STATUS: PASSED"),
            EndsWith("\nINDEPENDENT REVIEW FINDINGS TO REMEDIATE:\n- major: Say please\nAddress every finding, then "
                     "stop so the harness can rebuild, retest, and review again.\n")));
    // A must-fix without findings still gives the tool something to read: one sentence takes the
    // place of the list.
    EXPECT_THAT(build.tasks[3], HasSubstr("REMEDIATE:\n- The independent reviewer returned must-fix without"));
}

// Each case ends a first build at another step and lists the steps of the build that resumes it.
// The commands run again even if only the review or the checks are left.
TEST(AutonomousLoop, AResumedBuildGoesOnWhereItHasEnded)
{
    struct {
        void (*end)(ScriptedBuild&);
        std::vector<std::string> steps;
    } const cases[] = {
        { [](auto& b) { b.agent = { agentFailure }; }, { "agent", "make", "make test", "judge", "review", "checks" } },
        { [](auto& b) { b.judgeFails = { true }; }, { "make", "make test", "judge", "review", "checks" } },
        { [](auto& b) { b.reviews = { noReview }; }, { "make", "make test", "review", "checks" } },
        { [](auto& b) { b.checks = { { notRun } }; }, { "make", "make test", "checks" } },
    };
    for (auto const& [end, steps] : cases) {
        ScriptedBuild first;
        end(first);
        auto earlier = first.run();
        earlier.Iterations = 0;

        ScriptedBuild resumed;
        resumed.request.Resume = true;
        auto const [report, ended] = resumed.runToEnd(earlier);
        EXPECT_STREQ(ended.state(), "done") << ended.error;
        EXPECT_EQ(report.ResumeAt, "");
        // Leaves only the tool, the commands, the judge, the review and the checks.
        std::erase_if(resumed.log, [](auto const& entry) { return entry == "snapshot" || entry.starts_with('<'); });
        EXPECT_EQ(resumed.log, steps);
    }
}

// The resumed judgement belongs to iteration 1, in which the tool isn't called. The failed tests
// lead to iteration 2, whose task is therefore the only one.
TEST(AutonomousLoop, TheToolWorksAgainIfTheTestsFailWhenABuildIsResumed)
{
    ScriptedBuild build; // the user has changed something since it could not be judged
    build.request.Resume = true;
    build.tests = { false };
    EXPECT_EQ(outline(build.runToEnd({ .ResumeAt = "judge" }).report), "iterations=2 gate=pass checks=run");
    EXPECT_THAT(build.tasks, ElementsAre(HasSubstr("TEST STATUS: FAILED")));
}

TEST(AutonomousLoop, TheFirstTaskOfAResumedBuildSaysWhatIsOpen)
{
    ScriptedBuild first;
    first.maxIter = 1;
    first.tests = { false };
    first.statuses = { "met", "unmet" };
    auto earlier = first.run();
    earlier.Iterations = 0;
    // Set by hand, since the first build failed its tests and had no review.
    earlier.GateVerdict = "must-fix";
    earlier.GateFindings = mustFix.Findings;
    earlier.CheckOutcomes = { { 7, false, "Manners: too short" }, notRun };

    ScriptedBuild resumed;
    resumed.request.Resume = true;
    // Keeps all three iterations going, so that there is a second task to look at.
    resumed.statuses.assign(6, "unmet");
    resumed.runToEnd(earlier);
    EXPECT_THAT(resumed.tasks.at(0),
        AllOf(HasSubstr("\nThis build was resumed."), HasSubstr("\nStill unmet:\n- It is polite (because)\n"),
            Not(HasSubstr("- It greets (")), HasSubstr("TEST COMMAND: make test\nTEST STATUS: FAILED\n"),
            HasSubstr("REMEDIATE:\n- major: Say please\n- major: Manners: too short\n")));
    // The findings of the earlier build go into the first task only.
    EXPECT_THAT(resumed.tasks.at(1), Not(HasSubstr("REMEDIATE")));
}

TEST(AutonomousLoop, WithoutCommandsNothingIsVerified)
{
    ScriptedBuild build;
    // A blank command counts as none: it isn't run, its result stays null, and it counts as
    // passed.
    build.request.BuildCmd = build.request.TestCmd = " ";
    build.deps.review = nullptr;
    build.deps.checks = nullptr;
    auto const report = build.run();
    EXPECT_TRUE(report.BuildPassed && report.TestsPassed);
    EXPECT_EQ(build.judged, "");
    EXPECT_THAT(build.log, Not(Contains("<test>")));
    // What was never run or found is null. An error, a place to resume and outdated results have
    // no key at all when there are none.
    EXPECT_EQ(build.frames.back(),
        R"({"buildPassed":true,"buildResult":null,"checkOutcomes":null,"criteria":[)"
        R"({"id":"c1","text":"It greets","status":"met","reason":"because"},)"
        R"({"id":"c3","text":"It is polite","status":"met","reason":"because"}],"gateDegraded":false,)"
        R"("gateFindings":null,"gateReviewer":"","gateVerdict":"","iterations":1,"lifecycleEvidence":null,)"
        R"("reviewRemediations":0,"stopReason":"","stopped":false,"testResult":null,"testsPassed":true,)"
        R"("type":"report"})");
}

TEST(AutonomousLoop, ShowsTheEndOfLongOutput)
{
    ScriptedBuild build;
    std::string lines;
    for (int number = 1; number <= 100; ++number)
        lines += fmt::format("line {}\n", number);
    // The failed installation is shown like a command, without its colour codes, and the build
    // goes on to its commands regardless.
    build.deps.prepare = [](auto&&) {
        return runs::DependencyInstall { "npm install", "\x1b[32madded\x1b[39m\n", true, false };
    };
    build.deps.runCmd = [&](auto&&...) { return runs::ShellResult { lines, true }; };
    auto const report = build.run();
    EXPECT_EQ(build.frames.at(1), R"({"cmd":"npm install","ok":false,"output":"added","type":"test"})");
    EXPECT_THAT(report.BuildResult->Output, AllOf(::testing::StartsWith("line 61\n"), EndsWith("\nline 100")));
    EXPECT_THAT(build.judged, AllOf(HasSubstr("OUTPUT:\nline 21\n"), Not(HasSubstr("line 20\n"))));
}

TEST(AutonomousLoop, AnEndlessLineOfOutputStillFitsIntoTheNextTask)
{
    ScriptedBuild build;
    // A single line of 1 MiB passes any limit on the number of lines, so the output has to be cut
    // by size too. The report marks the cut with "…".
    std::string const line(1 << 20, 'x');
    build.deps.runCmd = [&](auto&&...) { return runs::ShellResult { line + "the end", false }; };
    build.maxIter = 2;
    auto const report = build.run();
    EXPECT_THAT(report.TestResult->Output, AllOf(::testing::StartsWith("…x"), EndsWith("xthe end")));
    EXPECT_THAT(build.tasks.at(1), EndsWith("xthe end\n"));
    // Linux takes at most 128 KiB, 131072 bytes, for one argument.
    EXPECT_LT(build.tasks.at(1).size(), 128u << 10) << "more than an argument holds";
}

} // namespace
} // namespace zelvik::builds
