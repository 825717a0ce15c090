#include "lib/lifecycleprompt/interview_input.h"

#include "base/text.h"

namespace zelvik::lifecycleprompt {

namespace {

constexpr std::string_view taskIsGiven
    = "The user's task is already in the first answer below. Do not ask what the agent should do, build or change, and "
      "do not ask the user to restate the task. An investigation, an explanation, a review or another read-only "
      "request is valid work: do not invent a code change for it. You may only ask for information that is genuinely "
      "missing from the task.\n\n";

} // namespace

std::string InterviewInput(std::vector<InterviewTurn> const& answers, std::string_view testCommand,
    std::string_view buildCommand, bool forceDone)
{
    std::string input(answers.empty() ? "" : taskIsGiven);
    input += "Conversation so far:\n";
    for (auto const& turn : answers)
        input += fmt::format("Q: {}\nA: {}\n", text::trim(turn.Q), text::trim(turn.A));
    if (!testCommand.empty() || !buildCommand.empty())
        input
            += fmt::format("\nDetected commands - test: {} build: {} (suggest these unless the user said otherwise).\n",
                text::quote(testCommand), text::quote(buildCommand));
    if (forceDone)
        input += "\nYou have asked enough questions. You MUST set done=true now and produce the spec and acceptance "
                 "criteria.\n";
    return input;
}

} // namespace zelvik::lifecycleprompt
