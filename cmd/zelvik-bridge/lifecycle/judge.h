// Judges after each iteration of a build which acceptance criteria the changes meet.
#pragma once

#include "completions/completions.h"
#include "runs/run.h"

namespace zelvik::lifecycle {

struct judgeResult {
    std::vector<runs::criterionResult> Criteria; // one for each criterion, in their order
    std::optional<Error> Failure;                // who could not judge and why; the criteria are then unmet
};

// `verification` is the output of the build and test commands. Criteria about what happens after the build, such as a
// merge, count as met.
judgeResult judgeCriteria(Context const&, completions::Completions&, runs::codeAgentRun&, std::string_view spec,
    std::vector<runs::acceptanceCriterion> const&, std::string_view diff, std::string_view verification);

// Reads the model's reply. A criterion without a clear verdict is unmet.
std::vector<runs::criterionResult> parseJudgeReply(
    std::string_view reply, std::vector<runs::acceptanceCriterion> const&);

} // namespace zelvik::lifecycle
