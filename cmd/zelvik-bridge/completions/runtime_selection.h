// Chooses the provider that answers a lifecycle stage: the one that the role profile names, or a fallback that the
// cloud has approved.
#pragma once

#include "runs/lifecycle_evidence.h"
#include "runtime/adapter_registry.h"

namespace zelvik::completions {

using airuntimeprotocol::lifecycleProfileDelegation;
using airuntimeprotocol::lifecycleProfileExecutor;

struct lifecycleRuntimeSelectionRequest {
    runs::lifecycleResolvedProfile Profile;
    lifecycleProfileDelegation Delegation;
    std::string FallbackProviderInstanceID; // if the profile names no executor
    std::string FallbackModelID;
    std::vector<std::string> ExcludedProviderInstanceIDs;
    bool AllowExcludedFallback = false; // an excluded instance is better than none
    bool AllowReadyFallback = false;    // the profile's approved fallbacks may answer
};

// Fills the selection as far as it gets, also when it fails.
Result<> selectLifecycleRuntime(Context const&, runtime::localAIRuntimeRegistry&,
    lifecycleRuntimeSelectionRequest const&, runs::lifecycleRuntimeSelection&);

// Whether the hosted instance "cloud-desktop" runs this executor in the cloud, with the task's own token.
bool lifecycleExecutorUsesCloudProxy(lifecycleProfileDelegation const&, lifecycleProfileExecutor const&);

} // namespace zelvik::completions
