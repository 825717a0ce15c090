// Tells the cloud that a run which it started waits for the user while nobody watches it.
#pragma once

#include "base/clock.h"
#include "base/json.h"
#include "generation/active_generation.h"

namespace zelvik::permission {

// What the broker needs to know of a code-agent run.
struct PermissionRun {
    std::string ID;
    std::string Folder;               // where the agent works
    std::string Posture;              // normalised by the rules; empty for the default
    std::uint64_t ConversationID = 0; // 0 without a cloud conversation
    std::string NeedsInputURL;        // the cloud's callback, if the cloud started the run
    std::string NeedsInputToken;
};

struct needsInputNotify {
    std::string url;
    std::string token;
    std::function<bool()> attended; // whether somebody watches the run at this moment
    json::Object body;
};

// None if the run has no callback. The generation may be null.
std::optional<needsInputNotify> buildNeedsInputNotify(
    PermissionRun const&, std::shared_ptr<generation::activeGen const> generation);

// Posts after 25 seconds and once more 10 minutes later, each time only if the request is still held and the run is not
// attended; the first time that it isn't so ends the watch. Failures are ignored.
void watchHeldRequest(Context const&, Clock&, needsInputNotify const&, std::function<bool()> const& isHeld);

} // namespace zelvik::permission
