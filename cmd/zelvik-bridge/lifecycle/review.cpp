#include "lifecycle/review.h"

#include "lifecycle/review_context.h"
#include "lifecycle/review_prompt.h"

namespace zelvik::lifecycle {

Result<reviewResult> runLifecycleReview(Context const& context, completions::Completions& completions,
    runs::codeAgentRun& run, std::string_view diff, BaseConventions const& base,
    std::vector<completions::Skill> const& organisationSkills)
{
    auto const buildInput = [&](auto const& skills) { return buildReviewContext(diff, base, skills); };
    return runLifecycleJudgement(
        context, completions, run, { "review the changes", reviewPrompt, buildInput, organisationSkills });
}

Result<reviewResult> runLifecycleJudgement(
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
    if (!stage.answer)
        return fail(stage.couldNot(judgement.task));

    auto reply = parseReviewReply(*stage.answer);
    return reviewResult { .Verdict = std::move(reply.verdict),
        .Findings = std::move(reply.findings),
        .Reviewer = stage.evidence.SelectedProvider,
        .Degraded = stage.evidence.Degraded,
        .DegradedBy = stage.evidence.DegradedReason };
}

} // namespace zelvik::lifecycle
