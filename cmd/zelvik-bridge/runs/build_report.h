// The outcome of an autonomous build, as the run keeps it.
#pragma once

#include "runs/lifecycle_evidence.h"

namespace zelvik::runs {

struct criterionResult {
    std::string ID;
    std::string Text;
    std::string Status; // "met" or "unmet"
    std::string Reason;

    static constexpr auto fields
        = json::fields(json::field("id", &criterionResult::ID), json::field("text", &criterionResult::Text),
            json::field("status", &criterionResult::Status), json::field("reason", &criterionResult::Reason));
};

// One run of the build or the test command.
struct buildCheckResult {
    std::string Cmd;
    bool OK = false;
    std::string Output; // the last 40 lines

    static constexpr auto fields = json::fields(json::field("cmd", &buildCheckResult::Cmd),
        json::field("ok", &buildCheckResult::OK), json::optional("output", &buildCheckResult::Output));
};

struct reviewFinding {
    std::string Severity; // "blocker", "major" or "minor"
    std::string Message;

    static constexpr auto fields = json::fields(
        json::field("severity", &reviewFinding::Severity), json::field("message", &reviewFinding::Message));
};

struct checkSkillOutcome {
    std::uint64_t SkillID = 0;
    bool Passed = false;
    std::string Reason;  // empty if passed
    bool NotRun = false; // it could not run, so nobody has to change anything for it

    static constexpr auto fields = json::fields(json::field("skillId", &checkSkillOutcome::SkillID),
        json::field("passed", &checkSkillOutcome::Passed), json::optional("reason", &checkSkillOutcome::Reason),
        json::optional("notRun", &checkSkillOutcome::NotRun));
};

// The steps of an iteration, in their order.
namespace BuildStep {
inline constexpr char work[] = ""; // the coding tool works, and the commands run
inline constexpr char judge[] = "judge";
inline constexpr char review[] = "review";
inline constexpr char checks[] = "checks";
}

struct buildReport {
    std::vector<criterionResult> Criteria; // of the last iteration that was judged
    bool TestsPassed = false;              // also if there is no test command
    bool BuildPassed = false;
    std::int64_t Iterations = 0;
    bool Stopped = false;
    std::string StopReason; // "time_limit", "cancelled", or "interrupted" if the bridge was killed
    std::optional<buildCheckResult> BuildResult;
    std::optional<buildCheckResult> TestResult;
    std::string AgentError;  // why the build ended early
    std::string ResumeAt;    // one of BuildStep: where the build ended early, and a resumed one goes on
    bool Outdated = false;   // the build ended before it could check its latest changes: the results are older
    std::string GateVerdict; // of the last review: "pass" or "must-fix"
    bool GateDegraded = false;
    std::string GateReviewer;
    std::vector<reviewFinding> GateFindings;
    std::vector<checkSkillOutcome> CheckOutcomes;
    std::int64_t ReviewRemediations = 0;
    std::vector<lifecycleStageEvidence> LifecycleEvidence;

    std::string VerificationText; // of the last verified iteration, for the next one's task; not saved

    static constexpr auto fields = json::fields(json::nullable("criteria", &buildReport::Criteria),
        json::field("testsPassed", &buildReport::TestsPassed), json::field("buildPassed", &buildReport::BuildPassed),
        json::field("iterations", &buildReport::Iterations), json::field("stopped", &buildReport::Stopped),
        json::optional("stopReason", &buildReport::StopReason),
        json::optional("buildResult", &buildReport::BuildResult),
        json::optional("testResult", &buildReport::TestResult), json::optional("agentError", &buildReport::AgentError),
        json::optional("resumeAt", &buildReport::ResumeAt), json::optional("outdated", &buildReport::Outdated),
        json::optional("gateVerdict", &buildReport::GateVerdict),
        json::optional("gateDegraded", &buildReport::GateDegraded),
        json::optional("gateReviewer", &buildReport::GateReviewer),
        json::optional("gateFindings", &buildReport::GateFindings),
        json::optional("checkOutcomes", &buildReport::CheckOutcomes),
        json::optional("reviewRemediations", &buildReport::ReviewRemediations),
        json::optional("lifecycleEvidence", &buildReport::LifecycleEvidence));
};

} // namespace zelvik::runs
