// Judges after each iteration of a build which acceptance criteria the changes meet.
#pragma once

#include "completions/completions.h"
#include "runs/run.h"

namespace zelvik::lifecycle {

// One result for each criterion, in their order. `verification` is the output of the build and test commands. Criteria
// about what happens after the build, such as a merge, count as met. Fails if no model can judge the others; the error
// says who could not and why.
Result<std::vector<runs::criterionResult>> judgeCriteria(Context const&, completions::Completions&, runs::codeAgentRun&,
    std::string_view spec, std::vector<runs::acceptanceCriterion> const&, std::string_view diff,
    std::string_view verification);

// Reads the model's reply. A criterion without a clear verdict is unmet.
std::vector<runs::criterionResult> parseJudgeReply(
    std::string_view reply, std::vector<runs::acceptanceCriterion> const&);

} // namespace zelvik::lifecycle
