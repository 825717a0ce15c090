#include "runs/lifecycle_evidence.h"

#include "base/text.h"

#include <algorithm>

namespace zelvik::runs {

namespace {

constexpr std::string_view processCriterionKeywords[]
    = { "pull request", "open a pr", "raise a pr", "open the pr", "raise the pr", "merge", "deploy", "push the branch",
          "push a branch", "passes ci", "ci passes", "ci green", "code review", "get review", "review approv" };

} // namespace

lifecycleStageEvidence lifecycleEvidence(std::string_view role, lifecycleResolvedProfile const& profile,
    lifecycleRuntimeSelection const& selection, lifecycleCompletionResult const& result)
{
    auto skills = profile.Skills;
    for (auto& skill : skills)
        skill.Body.clear();
    return {
        .Role = std::string(role),
        .ProfileSource = profile.SourceScope,
        .TaskOwnerUserID = profile.TaskOwnerUserID,
        .RequestedExecutor = profile.RequestedExecutor,
        .EffectiveExecutor = selection.Instance.ID.empty() ? profile.EffectiveExecutor : selection.Effective,
        .Skills = std::move(skills),
        .RequestedLimits = profile.RequestedLimits,
        .EffectiveLimits = profile.EffectiveLimits,
        .LimitClamps = profile.LimitClamps,
        .FieldProvenance = profile.FieldProvenance,
        .RejectedOverrides = profile.RejectedOverrides,
        .SelectedInstanceID = selection.Instance.ID,
        .SelectedProvider = selection.Instance.Provider,
        .SelectedModel = selection.ModelID,
        .Provenance = result.Provenance,
        .SelectionRejection = selection.RejectionReason,
        .Degraded = selection.Degraded,
        .DegradedReason = selection.DegradedReason,
        .RequestID = result.RequestID,
        .LogicalConversationID = result.LogicalConversationID,
        .SegmentID = result.SegmentID,
        .Usage = result.Usage,
        .StructuredRequested = result.StructuredRequested,
        .StructuredApplied = result.StructuredApplied,
        .AppliedPermissionPosture = result.AppliedPermissionPosture,
        .AppliedWorkspaceAccess = result.AppliedWorkspaceAccess,
        .WorkspaceMutationDetected = result.WorkspaceMutationDetected,
        .TerminalStatus = result.TerminalStatus,
        .Failure = result.Failure,
        .AuditSessionID = result.AuditSessionID,
        .AuditSegmentID = result.AuditSegmentID,
        .AuditDegradedReason = result.AuditDegradedReason,
    };
}

bool isProcessCriterion(std::string_view text)
{
    auto const lower = text::toLower(text);
    return std::ranges::any_of(
        processCriterionKeywords, [&](std::string_view keyword) { return lower.find(keyword) != std::string::npos; });
}

std::string_view extractJSONObject(std::string_view reply)
{
    auto const begin = reply.find('{');
    auto const end = reply.rfind('}');
    if (begin == std::string_view::npos || end == std::string_view::npos || end < begin)
        return {};
    return reply.substr(begin, end - begin + 1);
}

std::string lifecycleProviderInstanceID(std::string_view name)
{
    name = text::trim(name);
    return name.empty() ? "" : text::toLower(name) + "-desktop";
}

} // namespace zelvik::runs
