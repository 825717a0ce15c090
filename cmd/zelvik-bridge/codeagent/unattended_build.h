// Questions in a build, while nobody may be there to answer.
#pragma once

#include "permission/broker.h"
#include "permission/posture.h"
#include "runs/run_record.h"

namespace zelvik::codeagent {

inline constexpr char answerOfNobody[] = "(nobody is there to answer; proceed using your best judgement)";

// Whether Claude Code gets this answer to its own questions at once, because it asks often. Its tool "ask_user", and
// other coding tools, wait for the user.
inline bool isUnattendedBuild(runs::RunRecord const& run)
{
    return run.Cli == "claude" && run.Mode == "autonomous"
        && permission::normalizePosture(run.Posture) == permission::Posture::outward;
}

// Asks the user. A build has half an hour at most, and one question that nobody answers would use it up: after ten
// minutes it gets the answer above. Permissions, and the questions of other runs, wait without a timeout.
inline permission::permissionDecision askUser(permission::permissionBroker& broker, Context const& context,
    std::shared_ptr<generation::activeGen> const& generation, permission::needsInputNotify const& notification,
    permission::permissionAsk ask, std::string_view mode)
{
    bool const isLimited = mode == "autonomous" && ask.isQuestion();
    auto decision = broker.request(
        isLimited ? context.withTimeout(std::chrono::minutes(10)) : context, generation, notification, std::move(ask));
    if (isLimited && !decision.isAllowed())
        decision.Answer = answerOfNobody;
    return decision;
}

} // namespace zelvik::codeagent
