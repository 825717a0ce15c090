// What the coding tool is told in one iteration of a build.
#pragma once

#include "runs/build_report.h"
#include "runs/build_request.h"

namespace zelvik::builds {

// The task of the iteration that the report counts last. From the second one on, and in a resumed build, it says what
// the earlier ones have left open.
std::string buildAgentTask(runs::codeAgentBuildRequest const&, runs::buildReport const&);

// What a review has found, to be added to the next iteration's task.
std::string remediationTask(std::vector<runs::reviewFinding> const&);

// The last lines of a command's output, as people, the judge and the coding tool get them: without colours. Of very
// long lines only the end is kept, because some tools take their task as an argument, which the system limits.
std::string endOfOutput(std::string_view output, std::size_t lines);

// How the build or the test command went, for the judge and for the next iteration's task. The kind is "BUILD" or
// "TEST". Empty without a command.
std::string verificationEvidence(std::string_view kind, runs::buildCheckResult const&);

} // namespace zelvik::builds
