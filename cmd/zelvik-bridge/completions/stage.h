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
    Path folder; // that the model works in

    std::string fallbackTool; // the planner or coding tool that answers if the profile names no executor
    std::string fallbackModel;
    bool preferAnotherTool = false; // to review the fallback tool's own work

    std::string instructions;
    std::string input;
    std::string schema; // of the answer, as JSON; empty for free text

    // Without this, the skills become part of the instructions. With it, it writes the input: the profile's skills, the
    // first of the list, must appear in it in full.
    std::function<std::string(std::vector<Skill> const&)> inputWithSkills;
    std::vector<Skill> extraSkills; // in addition to the profile's, as far as they fit
};

struct StageResult {
    Result<std::string> answer;
    // Also of a failed stage. Failure->Code then names the step: "profile_resolution", "skill_resolution", "selection",
    // "completion", or what the model call itself has reported.
    runs::lifecycleStageEvidence evidence;
};

} // namespace zelvik::completions
