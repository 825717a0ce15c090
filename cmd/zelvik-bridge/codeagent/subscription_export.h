// Reads the sign-in of a coding tool, so that the user can connect the subscription to the service.
#pragma once

#include "launch/managed_setup.h"

namespace zelvik::codeagent {

struct ExportedSubscription {
    std::string provider;
    std::string credentialType;
    std::string credential; // the content of the tool's credential file

    static constexpr auto fields = json::fields(json::field("provider", &ExportedSubscription::provider),
        json::field("credentialType", &ExportedSubscription::credentialType),
        json::field("credential", &ExportedSubscription::credential));
};

// For "claude" and "codex". Errors never hold a part of the credential.
Result<ExportedSubscription> readManagedSubscriptionCredential(
    Context const&, launch::ToolLauncher const&, launch::ManagedSetup const&);

} // namespace zelvik::codeagent
