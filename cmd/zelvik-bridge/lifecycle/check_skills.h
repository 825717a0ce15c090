// Runs an organisation's check skills over a finished build: each is one quality check that the change must pass.
#pragma once

#include "lifecycle/review.h"

namespace zelvik::lifecycle {

struct CheckRequest {
    std::vector<std::uint64_t> skillIDs;
    std::string diff;
    std::string verification;                      // the output of the build and test commands
    std::vector<completions::Skill> contextSkills; // supplementary guidance for every check
    completions::orgSkillFetcher fetcher;          // of the check skills
};

// One outcome for each id, in their order. A check that can't run has failed, with the reason.
std::vector<runs::checkSkillOutcome> runCheckSkillsWithFetcher(
    Context const&, completions::Completions&, runs::codeAgentRun&, CheckRequest const&);

} // namespace zelvik::lifecycle
