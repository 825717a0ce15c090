#include "runs/permission_ask.h"

namespace zelvik::runs {

permission::permissionAsk permissionAskOf(RunRecord const& run)
{
    return {
        .SessionKey = run.ConversationID ? std::to_string(run.ConversationID) : run.ID,
        .GenKey = run.ID,
        .Posture = permission::normalizePosture(run.Posture),
    };
}

permission::needsInputNotify buildNeedsInputNotify(
    codeAgentRun const& run, std::shared_ptr<generation::activeGen> const& generation)
{
    auto const callback = run.parameters().needsInput;
    return {
        .url = callback.URL,
        .token = callback.Token,
        .attended = [generation] { return generation && generation->hasSubscribers(); },
        .body = { { "runRef", run.id() } },
    };
}

} // namespace zelvik::runs
