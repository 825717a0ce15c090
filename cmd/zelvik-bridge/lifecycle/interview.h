// One turn of the interview in which the planner turns the user's task into a specification.
#pragma once

#include "completions/completions.h"
#include "lib/lifecycleprompt/interview_input.h"
#include "lifecycle/interview_reply.h"
#include "lifecycle/verification_commands.h"

namespace zelvik::lifecycle {

// The model that plans, and for whom.
struct PlanningContext {
    std::string planner; // see effectivePlanner()
    std::string plannerModel;
    Path folder;
    std::uint64_t conversationID = 0;
    airuntimeprotocol::lifecycleProfileDelegation delegation;
};

struct InterviewTurnResult {
    Result<interviewModelReply> reply;
    runs::lifecycleStageEvidence evidence; // also of a failed turn
};

InterviewTurnResult runInterviewTurn(Context const&, completions::Completions&, PlanningContext const&,
    std::vector<lifecycleprompt::InterviewTurn> const& answers, detectedCommands const&, bool forceDone);

} // namespace zelvik::lifecycle
