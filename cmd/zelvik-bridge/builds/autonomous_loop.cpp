#include "builds/autonomous_loop.h"

#include "base/text.h"
#include "builds/agent_task.h"

#include <algorithm>

namespace zelvik::builds {
namespace {

constexpr std::size_t shownLines = 40;
constexpr std::int64_t maxRemediations = 10;

template <class T>
json::Raw encodeList(std::vector<T> const& list)
{
    return { list.empty() ? "null" : json::encode(list) };
}

json::Object reportFrame(runs::buildReport const& report)
{
    return {
        { "type", "report" },
        { "criteria", encodeList(report.Criteria) },
        { "testsPassed", report.TestsPassed },
        { "buildPassed", report.BuildPassed },
        { "iterations", report.Iterations },
        { "stopped", report.Stopped },
        { "stopReason", report.StopReason },
        { "buildResult", json::Raw { json::encode(report.BuildResult) } },
        { "testResult", json::Raw { json::encode(report.TestResult) } },
        { "gateVerdict", report.GateVerdict },
        { "gateDegraded", report.GateDegraded },
        { "gateReviewer", report.GateReviewer },
        { "gateFindings", encodeList(report.GateFindings) },
        { "checkOutcomes", encodeList(report.CheckOutcomes) },
        { "reviewRemediations", report.ReviewRemediations },
        { "lifecycleEvidence", encodeList(report.LifecycleEvidence) },
    };
}

class Loop {
public:
    Loop(Context const& context, runs::codeAgentBuildRequest const& request, autoBuildDeps const& steps,
        std::int64_t maxIter, EmitFrame const& emitFrame, EmitText const& emitText)
        : context_(context)
        , request_(request)
        , steps_(steps)
        , maxIter_(maxIter)
        , maxRemediations_(std::clamp<std::int64_t>(request.Caps.MaxReviewRemediations, 0, maxRemediations))
        , emitFrame_(emitFrame)
        , emitText_(emitText)
    {
    }

    runs::buildReport execute()
    {
        while (report_.Iterations < maxIter_ && !isInterrupted() && iterate() == Next::Iteration) { }
        if (steps_.lifecycleEvidence)
            report_.LifecycleEvidence = steps_.lifecycleEvidence();
        emitFrame_(reportFrame(report_));
        return std::move(report_);
    }

private:
    enum class Next { Iteration, End };

    Next iterate()
    {
        ++report_.Iterations;
        emitFrame_({ { "type", "iteration" }, { "n", report_.Iterations }, { "max", maxIter_ } });
        auto const task = buildAgentTask(
            request_.Spec, request_.Criteria, report_.Criteria, report_.Iterations, report_.VerificationText);
        if (auto const worked = steps_.runAgent(context_, task + std::exchange(remediation_, {}), emitText_); !worked)
            return endWith(worked.error(), "agent error", {});
        // So that the work is safe whatever the commands below do.
        if (auto const saved = steps_.snapshot(context_); !saved)
            return endWith(saved.error(), "snapshot error", "snapshot build changes: ");

        verify();
        auto const diff = steps_.snapshot(context_);
        if (!diff)
            return endWith(diff.error(), "snapshot error", "snapshot tested changes: ");
        report_.Criteria = steps_.judge(context_, request_.Spec, request_.Criteria, *diff, report_.VerificationText);
        for (auto const& result : report_.Criteria)
            emitFrame_({ { "type", "criterion" }, { "id", result.ID }, { "status", result.Status },
                { "reason", result.Reason } });
        return isDone() ? review(*diff) : Next::Iteration;
    }

    // ---- The build and test commands

    void verify()
    {
        if (steps_.prepare) {
            if (auto const install = steps_.prepare(context_); install.ran)
                (void)show({ install.command, install.ok, install.output });
        }
        auto const build = runGate("BUILD", request_.BuildCmd, report_.BuildResult, report_.BuildPassed);
        auto const test = runGate("TEST", request_.TestCmd, report_.TestResult, report_.TestsPassed);
        report_.VerificationText = text::trim(build + "\n\n" + test);
    }

    // Returns the evidence. Without a command, the gate has passed.
    std::string runGate(
        std::string_view kind, std::string const& command, std::optional<runs::buildCheckResult>& result, bool& passed)
    {
        passed = true;
        if (text::isBlank(command))
            return {};
        auto const ran = steps_.runCmd(context_, request_.Workspace, command);
        passed = ran.ok;
        result = show({ command, ran.ok, ran.output });
        return verificationEvidence(kind, command, ran.ok, ran.output);
    }

    // Returns the result as it is shown.
    runs::buildCheckResult show(runs::buildCheckResult result)
    {
        result.Output = endOfOutput(result.Output, shownLines);
        emitFrame_({ { "type", "test" }, { "cmd", result.Cmd }, { "ok", result.OK }, { "output", result.Output } });
        return result;
    }

    bool isDone() const
    {
        std::map<std::string_view, std::string_view> statuses;
        for (auto const& result : report_.Criteria)
            statuses[result.ID] = result.Status;
        auto const isMet = [&](runs::acceptanceCriterion const& criterion) { return statuses[criterion.ID] == "met"; };
        return report_.BuildPassed && report_.TestsPassed && !request_.Criteria.empty()
            && std::ranges::all_of(request_.Criteria, isMet);
    }

    // ---- Review and checks

    Next review(std::string const& diff)
    {
        if (steps_.review && !isInterrupted()) {
            auto const review = steps_.review(context_, diff);
            report_.GateVerdict = review.Verdict;
            report_.GateDegraded = review.Degraded;
            report_.GateReviewer = review.Reviewer;
            report_.GateFindings = review.Findings;
            emitFrame_({ { "type", "gate" }, { "verdict", review.Verdict }, { "degraded", review.Degraded },
                { "reviewer", review.Reviewer }, { "findings", lifecycle::summarizeFindings(review.Findings) } });
            bool const canRemediate = report_.ReviewRemediations < maxRemediations_ && report_.Iterations < maxIter_;
            if (review.Verdict != lifecycle::gateVerdict::pass && !isInterrupted() && canRemediate) {
                remediation_ = remediationTask(review.Findings);
                emitFrame_({ { "type", "remediation" }, { "attempt", ++report_.ReviewRemediations },
                    { "max", maxRemediations_ } });
                return Next::Iteration;
            }
        }
        if (steps_.checks && !isInterrupted())
            report_.CheckOutcomes = steps_.checks(context_, diff, report_.VerificationText);
        for (auto const& outcome : report_.CheckOutcomes)
            emitFrame_({ { "type", "check" }, { "skillId", outcome.SkillID }, { "passed", outcome.Passed },
                { "reason", outcome.Reason } });
        return Next::End;
    }

    // ---- The end

    // Whether the context has ended. The report then says so.
    bool isInterrupted()
    {
        if (!context_.ended())
            return false;
        report_.Stopped = true;
        report_.StopReason = context_.cancelled() ? "cancelled" : "time_limit";
        return true;
    }

    // A step that fails because the context has ended is no failure of its own.
    Next endWith(Error const& error, std::string_view what, std::string_view step)
    {
        if (!isInterrupted()) {
            report_.AgentError = fmt::format("{}{}", step, error.text());
            emitText_(fmt::format("\n{}: {}\n", what, error.text()));
        }
        return Next::End;
    }

    Context const& context_;
    runs::codeAgentBuildRequest const& request_;
    autoBuildDeps const& steps_;
    std::int64_t const maxIter_;
    std::int64_t const maxRemediations_;
    EmitFrame const& emitFrame_;
    EmitText const& emitText_;

    std::string remediation_; // what the review wants the next iteration to change
    runs::buildReport report_;
};

} // namespace

runs::buildReport autonomousLoop(Context const& context, runs::codeAgentBuildRequest const& request,
    autoBuildDeps const& steps, std::int64_t maxIter, EmitFrame const& emitFrame, EmitText const& emitText)
{
    return Loop(context, request, steps, maxIter, emitFrame, emitText).execute();
}

} // namespace zelvik::builds
