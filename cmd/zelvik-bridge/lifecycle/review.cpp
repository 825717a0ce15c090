/*
 * Puts a question about a build to a reviewing model and returns its verdict and findings.
 * runLifecycleReview() phrases the review of a diff as a Judgement, and runLifecycleJudgement()
 * runs the stage, records its evidence and parses the reply. Without an answer the verdict keeps
 * its default, "must-fix", and Failure says why; failureNotice() words that for the user.
 */
#include "lifecycle/review.h"

#include "base/text.h"
#include "lifecycle/review_context.h"
#include "lifecycle/review_prompt.h"

#include <algorithm>

namespace zelvik::lifecycle {

namespace {

// What a provider reports when requests will fail for a while; empty for other errors. The first match counts.
// Callers of the bridge rely on these names and on the words that lead to each, so keep them.
std::string_view rateLimitSignal(std::string_view errorText)
{
    static struct {
        std::string_view name;
        std::initializer_list<std::string_view> tokens;
    } const signals[] = {
        { "rate limit", { "rate limit", "rate_limit", "rate-limit", "429", "too many requests" } },
        { "quota", { "quota", "usage limit", "out of credit", "billing" } },
        { "overloaded", { "overloaded", "529", "503", "capacity" } },
    };
    // The tokens are in lower case, so the text must be too. "429: quota exceeded" gives "rate
    // limit", because that entry comes before "quota".
    auto const lower = text::toLower(errorText);
    for (auto const& [name, tokens] : signals) {
        if (std::ranges::any_of(tokens, [&](std::string_view token) { return lower.contains(token); }))
            return name;
    }
    return {};
}

} // namespace

reviewResult runLifecycleReview(Context const& context, completions::Completions& completions, runs::codeAgentRun& run,
    std::string_view diff, BaseConventions const& base, std::vector<completions::Skill> const& organisationSkills)
{
    // Captures by reference, which holds because the stage runs within this call. The callback
    // exists because the profile's skills are not known yet at this point.
    auto const buildInput = [&](auto const& skills) { return buildReviewContext(diff, base, skills); };
    auto result = runLifecycleJudgement(
        context, completions, run, { "review the changes", reviewPrompt, buildInput, organisationSkills });
    // Puts the failure among the findings as well, so that a "must-fix" verdict does not come with
    // an empty list.
    if (result.Failure)
        result.Findings.push_back(
            { "major", "the independent review could not run on the device: " + result.Failure->text() });
    return result;
}

reviewResult runLifecycleJudgement(
    Context const& context, completions::Completions& completions, runs::codeAgentRun& run, Judgement const& judgement)
{
    auto const record = run.record();
    auto const stage = completions.run(context,
        { .role = "review",
            .conversationID = record.ConversationID,
            .delegation = run.parameters().lifecycleProfile,
            .folder = record.runDir(),
            .fallbackTool = record.Cli,
            .fallbackModel = record.CLIModel,
            .preferAnotherTool = true,
            .instructions = std::string(judgement.systemPrompt),
            .inputWithSkills = judgement.buildInput,
            .extraSkills = judgement.skills });
    run.recordLifecycleEvidence(stage.evidence);
    // Filled in before the answer is checked, because failureNotice() names the reviewer of a
    // failed review.
    reviewResult result { .Reviewer = stage.evidence.SelectedProvider,
        .Degraded = stage.evidence.Degraded,
        .DegradedBy = stage.evidence.DegradedReason };
    if (!stage.answer) {
        result.Failure = stage.couldNot(judgement.task);
        return result;
    }
    auto reply = parseReviewReply(*stage.answer);
    result.Verdict = std::move(reply.verdict);
    result.Findings = std::move(reply.findings);
    return result;
}

// Call it just for a result whose Failure is set, since it is read without a check. An error with
// "503" in it gives the notice that the model "reported a overloaded" state's name; other errors
// are passed on in their own words.
std::string failureNotice(reviewResult const& result)
{
    auto const signal = rateLimitSignal(result.Failure->text());
    if (signal.empty())
        return result.Failure->text();
    return fmt::format("Code review paused: the review model ({}) reported a {}. Skipping further review to protect "
                       "your subscription.",
        result.Reviewer, signal);
}

} // namespace zelvik::lifecycle
