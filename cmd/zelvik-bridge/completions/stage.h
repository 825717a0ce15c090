// One stage of the autonomous lifecycle: the cloud's profile for its role, the profile's skills, a provider that is
// ready, and one audited model call that may only read.
#pragma once

#include "base/context.h"
#include "lib/lifecycleprompt/skill.h"
#include "platform/files.h"
#include "runs/lifecycle_evidence.h"

#include <functional>

namespace zelvik::completions {

using lifecycleprompt::Skill;

struct StageRequest {
    std::string role; // "plan", "design", "judge" or "review"
    std::uint64_t conversationID = 0;
    airuntimeprotocol::lifecycleProfileDelegation delegation;
    Path folder;               // that the model works in
    bool sharesFolder = false; // with the user, who may save a file meanwhile: the model is then asked once more

    std::string fallbackTool; // the planner or coding tool that answers if the profile names no executor
    std::string fallbackModel;
    bool preferAnotherTool = false; // to review the fallback tool's own work

    std::string instructions;
    std::string input;
    std::string schema; // of the answer, as JSON; empty for free text

    // Without this, the skills become part of the instructions. With it, it writes the input: the profile's skills, the
    // first of the list, must appear in it in full, as ClampSkills() writes them.
    std::function<std::string(std::vector<Skill> const&)> inputWithSkills;
    std::vector<Skill> extraSkills; // in addition to the profile's, as far as they fit
};

enum class StageStep { Profile, Skills, Selection, Completion };

struct StageResult {
    Result<std::string> answer;             // the model's text; with a schema, it matches that
    std::string malformedAnswer;            // the model's text, if it has answered but not as the schema says
    StageStep step = StageStep::Completion; // that the stage has reached: the one that failed if there is no answer
    std::string provider;                   // for the user: who was asked; empty if nobody was ready

    // Also of a failed stage. Its Failure is then set. Its Code is "profile_resolution", "skill_resolution",
    // "selection", "completion", or what the model call itself has reported, such as "time_limit".
    runs::lifecycleStageEvidence evidence;

    // The error of a failed stage for the user, as in "Claude Code could not judge the changes: HTTP 429".
    Error couldNot(std::string_view task) const;
};

} // namespace zelvik::completions
