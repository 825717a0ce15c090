// The loop of an autonomous build: the coding tool works, the build and test commands and the judge decide whether the
// acceptance criteria are met, and a reviewer may send the tool back to work.
#pragma once

#include "lifecycle/judge.h"
#include "lifecycle/review.h"
#include "runs/build_report.h"
#include "runs/build_request.h"
#include "runs/dependencies.h"
#include "runs/run_end.h"
#include "runs/shell_command.h"

#include <functional>

namespace zelvik::builds {

using EmitText = std::function<void(std::string_view)>;
using EmitFrame = std::function<void(json::Object)>;

// The steps of one build. The loop has no other effects, and calls them one at a time.
struct autoBuildDeps {
    // One turn of the coding tool, whose output goes to the function.
    std::function<Result<>(Context const&, std::string const& task, EmitText const&)> runAgent;

    // Runs the build or the test command.
    std::function<runs::ShellResult(Context const&, Path const& folder, std::string const& command)> runCmd;

    // Commits what has changed, and returns all changes since the base branch.
    std::function<Result<std::string>(Context const&)> snapshot;

    // Installs the project's dependencies if the branch needs others than its base.
    std::function<runs::DependencyInstall(Context const&)> prepare;

    // `verification` says how the build and test commands went.
    std::function<lifecycle::judgeResult(Context const&, std::string const& spec,
        std::vector<runs::acceptanceCriterion> const&, std::string const& diff, std::string const& verification)>
        judge;

    // The next four may be missing.
    std::function<lifecycle::reviewResult(Context const&, std::string const& diff)> review;
    std::function<std::vector<runs::checkSkillOutcome>(
        Context const&, std::string const& diff, std::string const& verification)>
        checks;
    std::function<std::vector<runs::lifecycleStageEvidence>()> lifecycleEvidence;

    // Gets the report before each step that can take long, as it holds if the bridge is killed during that step.
    std::function<void(runs::buildReport const&)> keepReport;
};

struct BuildEnd {
    runs::buildReport report;
    runs::RunEnd end;
};

// Returns when every criterion is met and the review has passed, after the last iteration that the request allows, when
// the coding tool fails or no model can judge its work, or when the context ends. The report is that of the build which
// is resumed, or empty: its open points go into the first task, and the build goes on where it says. Whatever happens,
// the last frame is the new report.
BuildEnd autonomousLoop(Context const&, runs::codeAgentBuildRequest const&, autoBuildDeps const&, runs::buildReport,
    EmitFrame const&, EmitText const&);

// Records in the report whether the build was stopped, by whom or what.
void noteStop(runs::buildReport&, runs::RunEnd const&);

} // namespace zelvik::builds
