// Tells the cloud that a run waits for its user while nobody is watching it, so that the cloud can reach them
// elsewhere.
#pragma once

#include "base/clock.h"
#include "base/json.h"

#include <functional>

namespace zelvik::permission {

struct pendingPermission;

inline constexpr Duration needsInputGrace = std::chrono::seconds(25);
inline constexpr Duration needsInputRenotify = std::chrono::minutes(10);

struct needsInputNotify {
    std::string url;
    std::string token;
    std::function<bool()> attended; // whether somebody watches the run now
    json::Object body;              // what identifies the run; the held request is added to it

    bool isConfigured() const;

    // Notifies twice at most: after the grace period and once more after the longer interval, each time only if the
    // request is still held and nobody watches. Returns when the context ends or nothing is left to do. A notification
    // that fails is not repeated.
    void watch(Context const&, Clock&, std::function<bool()> const& isStillHeld) const;
};

json::Object mergeNeedsInputPayload(json::Object base, pendingPermission const&);

// Any HTTP status is a success.
Result<> postNeedsInput(Context const&, needsInputNotify const&);

} // namespace zelvik::permission
