// Asks the cloud which model answers a stage of a lifecycle task, with which permissions, limits and skills.
#pragma once

#include "core/config_file.h"
#include "runs/lifecycle_profile.h"

namespace zelvik::completions {

// For the signed-in user, or with the token of a task that the cloud has handed over. The conversation is the task's,
// or 0.
Result<runs::lifecycleResolvedProfile> resolveLifecycleProfileForTask(Context const&, Config const&,
    std::string_view role, std::uint64_t conversationID, airuntimeprotocol::lifecycleProfileDelegation const&);

struct ProfileResource {
    std::string type; // "conversation", "project" or "user"
    std::string ref;
};
ProfileResource lifecycleProfileResource(runs::lifecycleResolvedProfile const&);

} // namespace zelvik::completions
