#include "lifecycle/interview.h"

#include "lifecycle/interview_prompt.h"

namespace zelvik::lifecycle {

InterviewTurnResult runInterviewTurn(Context const& context, completions::Completions& completions,
    PlanningContext const& planning, std::vector<lifecycleprompt::InterviewTurn> const& answers,
    detectedCommands const& detected, bool forceDone)
{
    auto stage = completions.run(context,
        { .role = "plan",
            .conversationID = planning.conversationID,
            .delegation = planning.delegation,
            .folder = planning.folder,
            .sharesFolder = true,
            .fallbackTool = planning.planner,
            .fallbackModel = planning.plannerModel,
            .instructions = std::string(interviewPrompt),
            .input = lifecycleprompt::InterviewInput(answers, detected.TestCmd, detected.BuildCmd, forceDone),
            .schema = std::string(interviewResponseSchema) });
    if (stage.answer)
        return { parseInterviewReply(*stage.answer, forceDone), std::move(stage.evidence) };
    auto const& error = stage.answer.error();
    return { fail(stage.step == completions::StageStep::Skills ? error.within("load plan profile skills") : error),
        std::move(stage.evidence) };
}

} // namespace zelvik::lifecycle
