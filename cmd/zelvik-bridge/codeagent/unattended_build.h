// Claude Code's own questions, which it asks often, while nobody may be there to answer.
#pragma once

#include "permission/posture.h"
#include "runs/run_record.h"

namespace zelvik::codeagent {

inline constexpr char answerOfNobody[] = "(nobody is there to answer; proceed using your best judgement)";

// Whether Claude Code gets this answer at once. Its tool "ask_user", and other coding tools, wait for the user.
inline bool isUnattendedBuild(runs::RunRecord const& run)
{
    return run.Cli == "claude" && run.Mode == "autonomous"
        && permission::normalizePosture(run.Posture) == permission::Posture::outward;
}

} // namespace zelvik::codeagent
