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
    std::optional<Error> Failure; // who could not review and why; the verdict is then "must-fix"
};

// A question to the reviewer. The reply must be a verdict with findings, as parseReviewReply() reads it.
struct Judgement {
    std::string_view task; // for the error: what the reviewer could not do
    std::string_view systemPrompt;
    std::function<std::string(std::vector<completions::Skill> const&)>
        buildInput; // from the profile's skills and these
    std::vector<completions::Skill> const& skills;
};

// The run's lifecycle evidence gets one entry from each of these.
reviewResult runLifecycleReview(Context const&, completions::Completions&, runs::codeAgentRun&, std::string_view diff,
    BaseConventions const&, std::vector<completions::Skill> const& organisationSkills);

reviewResult runLifecycleJudgement(Context const&, completions::Completions&, runs::codeAgentRun&, Judgement const&);

// What the user is told about a review that has failed.
std::string failureNotice(reviewResult const&);

} // namespace zelvik::lifecycle
