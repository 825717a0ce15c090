// The planner's reply in the interview, and the rules that make it usable.
#pragma once

#include "runs/build_request.h"

namespace zelvik::lifecycle {

// Either the next question or, if done, the plan.
struct interviewModelReply {
    bool done = false;
    std::string question;
    std::vector<std::string> options; // likely answers; often none
    std::string spec;
    std::vector<std::string> criteria;
    std::string testCmd;
    std::string buildCmd;

    static constexpr auto fields = json::fields(json::field("done", &interviewModelReply::done),
        json::field("question", &interviewModelReply::question), json::field("options", &interviewModelReply::options),
        json::field("spec", &interviewModelReply::spec), json::field("criteria", &interviewModelReply::criteria),
        json::field("testCmd", &interviewModelReply::testCmd), json::field("buildCmd", &interviewModelReply::buildCmd));
};

// Prose instead of JSON becomes the next question, or with `forceDone` the plan.
interviewModelReply parseInterviewReply(std::string_view text, bool forceDone);

// Whether the question only asks what to build, which the user has already said.
bool isGenericTaskRestatement(std::string_view question);

// Turns any reply into a plan for the task.
interviewModelReply ensureCompletedInterviewReply(std::string_view requestedTask, interviewModelReply);

// "c1", "c2", … by position. Blank texts are dropped, and their numbers stay unused.
std::vector<runs::acceptanceCriterion> assignCriterionIDs(std::vector<std::string> const& texts);

} // namespace zelvik::lifecycle
