// What the planner reads in one turn of the interview before an autonomous build.
#pragma once

#include "base/json.h"

namespace zelvik::lifecycleprompt {

// A question of the planner and the user's answer. The first answer is the user's task.
struct InterviewTurn {
    std::string Q;
    std::string A;

    static constexpr auto fields
        = json::fields(json::field("Q", &InterviewTurn::Q), json::field("A", &InterviewTurn::A));
};

// The commands are those found in the project; either may be empty. With `forceDone`, the planner may ask nothing more.
std::string InterviewInput(std::vector<InterviewTurn> const& answers, std::string_view testCommand,
    std::string_view buildCommand, bool forceDone);

} // namespace zelvik::lifecycleprompt
