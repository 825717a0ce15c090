// The independent review of a build whose criteria are met, by another provider than the coding tool's if one is ready.
#pragma once

#include "completions/completions.h"
#include "lifecycle/base_conventions.h"
#include "lifecycle/review_reply.h"
#include "runs/run.h"

namespace zelvik::lifecycle {

struct reviewResult {
    std::string Verdict = gateVerdict::mustFix;
    std::vector<runs::reviewFinding> Findings;
    std::string Reviewer;  // the provider's kind; empty if none was selected
    bool Degraded = false; // the coding tool's own provider had to review
    std::string DegradedBy;
    std::optional<Error> Failure; // why there was no review; the verdict is then "must-fix"
};

reviewResult runLifecycleReview(Context const&, completions::Completions&, runs::codeAgentRun&, std::string_view diff,
    BaseConventions const&, std::vector<completions::Skill> const& organisationSkills);

// One question to the reviewer. `buildInput` writes it from the profile's and the given skills; the reply must be a
// verdict with findings, as parseReviewReply() reads it. The run's lifecycle evidence gets one entry.
reviewResult runLifecycleJudgement(Context const&, completions::Completions&, runs::codeAgentRun&,
    std::string_view systemPrompt, std::function<std::string(std::vector<completions::Skill> const&)> buildInput,
    std::vector<completions::Skill> const& skills);

} // namespace zelvik::lifecycle
