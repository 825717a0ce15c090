#include "lifecycle/review.h"

#include "lifecycle/review_context.h"
#include "lifecycle/review_prompt.h"

namespace zelvik::lifecycle {

reviewResult runLifecycleReview(Context const& context, completions::Completions& completions, runs::codeAgentRun& run,
    std::string_view diff, BaseConventions const& base, std::vector<completions::Skill> const& organisationSkills)
{
    return runLifecycleJudgement(
        context, completions, run, reviewPrompt,
        [&](auto const& skills) { return buildReviewContext(diff, base, skills); }, organisationSkills);
}

reviewResult runLifecycleJudgement(Context const& context, completions::Completions& completions,
    runs::codeAgentRun& run, std::string_view systemPrompt,
    std::function<std::string(std::vector<completions::Skill> const&)> buildInput,
    std::vector<completions::Skill> const& skills)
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
            .instructions = std::string(systemPrompt),
            .inputWithSkills = std::move(buildInput),
            .extraSkills = skills });
    run.recordLifecycleEvidence(stage.evidence);

    reviewResult result { .Reviewer = stage.evidence.SelectedProvider,
        .Degraded = stage.evidence.Degraded,
        .DegradedBy = stage.evidence.DegradedReason };
    if (!stage.answer) {
        result.Failure = stage.answer.error();
        return result;
    }
    auto reply = parseReviewReply(*stage.answer);
    result.Verdict = std::move(reply.verdict);
    result.Findings = std::move(reply.findings);
    return result;
}

} // namespace zelvik::lifecycle
