// The audited evidence of one lifecycle stage: who was asked under which profile, and how it ended. Also the small
// rules that several stages share.
#pragma once

#include "lib/airuntimeprotocol/event_envelope.h"
#include "lib/airuntimeprotocol/provider_instance.h"
#include "runs/lifecycle_profile.h"

namespace zelvik::runs {

using airuntimeprotocol::lifecycleCompletionProvenance;

struct lifecycleCompletionFailure {
    std::string Code;
    std::string Message;

    static constexpr auto fields = json::fields(json::field("Code", &lifecycleCompletionFailure::Code),
        json::field("Message", &lifecycleCompletionFailure::Message));
};

// The provider instance that was chosen for a stage.
struct lifecycleRuntimeSelection {
    std::string ServiceTier;
    std::map<std::string, std::string> Controls;
    airuntimeprotocol::ProviderInstance Instance;
    std::string ModelID;
    std::string ReasoningEffort;
    lifecycleProfileExecutor Requested;
    lifecycleProfileExecutor Effective;
    std::string RejectionReason;
    bool Degraded = false;
    std::string DegradedReason;
};

// The result of one model call of the lifecycle, filled as far as the call got.
struct lifecycleCompletionResult {
    std::string RequestID;
    std::string LogicalConversationID;
    std::string SegmentID;
    std::string Content; // the last assistant message
    std::optional<airuntimeprotocol::UsageEvent> Usage;
    lifecycleCompletionProvenance Provenance;
    std::optional<lifecycleCompletionFailure> Failure;
    std::string TerminalStatus;
    std::int64_t EventCount = 0;
    bool StructuredRequested = false;
    bool StructuredApplied = false;
    std::string AuditSessionID; // empty if the call was not audited
    std::string AuditSegmentID;
    std::string AuditDegradedReason;
    std::string AppliedPermissionPosture;
    std::string AppliedWorkspaceAccess;
    bool WorkspaceMutationDetected = false;
};

struct lifecycleStageEvidence {
    std::string Role;
    std::string ProfileSource;
    std::uint64_t TaskOwnerUserID = 0;
    lifecycleProfileExecutor RequestedExecutor;
    lifecycleProfileExecutor EffectiveExecutor;
    std::vector<lifecycleProfileSkillReference> Skills; // without their bodies
    lifecycleProfileLimits RequestedLimits;
    lifecycleProfileLimits EffectiveLimits;
    std::vector<lifecycleProfileLimitClamp> LimitClamps;
    std::map<std::string, lifecycleProfileFieldProvenance> FieldProvenance;
    std::vector<lifecycleProfileRejectedOverride> RejectedOverrides;
    std::string SelectedInstanceID;
    std::string SelectedProvider;
    std::string SelectedModel;
    lifecycleCompletionProvenance Provenance;
    std::string SelectionRejection;
    bool Degraded = false;
    std::string DegradedReason;
    std::string RequestID;
    std::string LogicalConversationID;
    std::string SegmentID;
    std::optional<airuntimeprotocol::UsageEvent> Usage;
    bool StructuredRequested = false;
    bool StructuredApplied = false;
    std::string AppliedPermissionPosture;
    std::string AppliedWorkspaceAccess;
    bool WorkspaceMutationDetected = false;
    std::string TerminalStatus;
    std::optional<lifecycleCompletionFailure> Failure;
    std::string AuditSessionID;
    std::string AuditSegmentID;
    std::string AuditDegradedReason;

    static constexpr auto fields = json::fields(json::field("role", &lifecycleStageEvidence::Role),
        json::optional("profileSource", &lifecycleStageEvidence::ProfileSource),
        json::optional("taskOwnerUserId", &lifecycleStageEvidence::TaskOwnerUserID),
        json::field("requestedExecutor", &lifecycleStageEvidence::RequestedExecutor),
        json::field("effectiveExecutor", &lifecycleStageEvidence::EffectiveExecutor),
        json::optional("skills", &lifecycleStageEvidence::Skills),
        json::field("requestedLimits", &lifecycleStageEvidence::RequestedLimits),
        json::field("effectiveLimits", &lifecycleStageEvidence::EffectiveLimits),
        json::optional("limitClamps", &lifecycleStageEvidence::LimitClamps),
        json::optional("fieldProvenance", &lifecycleStageEvidence::FieldProvenance),
        json::optional("rejectedOverrides", &lifecycleStageEvidence::RejectedOverrides),
        json::optional("selectedInstanceId", &lifecycleStageEvidence::SelectedInstanceID),
        json::optional("selectedProvider", &lifecycleStageEvidence::SelectedProvider),
        json::optional("selectedModel", &lifecycleStageEvidence::SelectedModel),
        json::field("provenance", &lifecycleStageEvidence::Provenance),
        json::optional("selectionRejection", &lifecycleStageEvidence::SelectionRejection),
        json::optional("degraded", &lifecycleStageEvidence::Degraded),
        json::optional("degradedReason", &lifecycleStageEvidence::DegradedReason),
        json::optional("requestId", &lifecycleStageEvidence::RequestID),
        json::optional("logicalConversationId", &lifecycleStageEvidence::LogicalConversationID),
        json::optional("segmentId", &lifecycleStageEvidence::SegmentID),
        json::optional("usage", &lifecycleStageEvidence::Usage),
        json::field("structuredRequested", &lifecycleStageEvidence::StructuredRequested),
        json::field("structuredApplied", &lifecycleStageEvidence::StructuredApplied),
        json::optional("appliedPermissionPosture", &lifecycleStageEvidence::AppliedPermissionPosture),
        json::optional("appliedWorkspaceAccess", &lifecycleStageEvidence::AppliedWorkspaceAccess),
        json::optional("workspaceMutationDetected", &lifecycleStageEvidence::WorkspaceMutationDetected),
        json::optional("terminalStatus", &lifecycleStageEvidence::TerminalStatus),
        json::optional("failure", &lifecycleStageEvidence::Failure),
        json::optional("auditSessionId", &lifecycleStageEvidence::AuditSessionID),
        json::optional("auditSegmentId", &lifecycleStageEvidence::AuditSegmentID),
        json::optional("auditDegradedReason", &lifecycleStageEvidence::AuditDegradedReason));
};

// Any of the last three may be empty, if the stage failed before it had one.
lifecycleStageEvidence lifecycleEvidence(std::string_view role, lifecycleResolvedProfile const&,
    lifecycleRuntimeSelection const&, lifecycleCompletionResult const&);

// Whether the criterion is about what happens to the change afterwards, such as a merge or a deployment. No diff can
// show that, so nobody judges it.
bool isProcessCriterion(std::string_view text);

// From the first "{" to the last "}" of a model's reply; empty if there is no such part.
std::string_view extractJSONObject(std::string_view reply);

// The provider instance of a coding tool or planner: "codex" gives "codex-desktop"; a blank name gives none.
std::string lifecycleProviderInstanceID(std::string_view name);

} // namespace zelvik::runs
