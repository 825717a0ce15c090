// One model call of the autonomous lifecycle: an audited turn on one provider, which ends by itself, asks nobody, and
// leaves the workspace as it was.
#pragma once

#include "core/config_file.h"
#include "runs/lifecycle_evidence.h"
#include "runtime/runtime.h"

namespace zelvik::completions {

struct lifecycleCompletionRequest {
    std::string Role;
    std::uint64_t TenantID = 0; // both 0 for the signed-in account
    std::uint64_t UserID = 0;
    std::string ProviderInstanceID;
    std::string ModelID;
    std::string ReasoningEffort;
    std::string ServiceTier;
    std::map<std::string, std::string> Controls;
    std::string WorkingDirectory;
    std::string PermissionPosture; // this and WorkspaceAccess only count for a role that may write
    std::string WorkspaceAccess;
    runs::lifecycleProfileLimits EffectiveLimits;
    std::string Instructions;
    std::string Input;
    std::string JSONSchema; // of the answer; empty for free text
    std::string ToolProfileID;
    std::string ResourceType;
    std::string ResourceRef;
    airuntimeprotocol::lifecycleProfileDelegation CloudDelegation;
    airuntimeprotocol::lifecycleProfileExecutor CloudExecutor;
};

// Fills the result as far as the call gets, also when it fails. It succeeds only if the provider has completed with an
// answer that matches the schema, and all clean-up has succeeded too. That may take ten seconds after the context has
// ended.
Result<> completeLifecycle(Context const&, Config const&, runtime::Runtime&, lifecycleCompletionRequest const&,
    runs::lifecycleCompletionResult&);

// Whether the role may never change the workspace: "plan", "judge", "design" and "review".
bool lifecycleRoleReadOnly(std::string_view role);

} // namespace zelvik::completions
