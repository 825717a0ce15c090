// What the cloud decides about one stage of the autonomous lifecycle: executor, permissions, limits and skills.
#pragma once

#include "lib/airuntimeprotocol/lifecycle_delegation.h"

namespace zelvik::runs {

using airuntimeprotocol::lifecycleProfileExecutor;

struct lifecycleProfileLimits {
    std::optional<std::int64_t> Concurrency;
    std::optional<std::int64_t> DelegationDepth;
    std::optional<std::int64_t> TokenLimit;
    std::optional<std::int64_t> TimeLimitSeconds;
    std::optional<std::int64_t> CostLimitMicros;
    std::optional<std::int64_t> CompactionContextPercent;
    std::optional<std::int64_t> CompactionTokenCeiling;
    std::optional<std::int64_t> CompactionReserveTokens;

    static constexpr auto fields = json::fields(json::optional("Concurrency", &lifecycleProfileLimits::Concurrency),
        json::optional("DelegationDepth", &lifecycleProfileLimits::DelegationDepth),
        json::optional("TokenLimit", &lifecycleProfileLimits::TokenLimit),
        json::optional("TimeLimitSeconds", &lifecycleProfileLimits::TimeLimitSeconds),
        json::optional("CostLimitMicros", &lifecycleProfileLimits::CostLimitMicros),
        json::optional("CompactionContextPercent", &lifecycleProfileLimits::CompactionContextPercent),
        json::optional("CompactionTokenCeiling", &lifecycleProfileLimits::CompactionTokenCeiling),
        json::optional("CompactionReserveTokens", &lifecycleProfileLimits::CompactionReserveTokens));
};

// A limit that policy has lowered. The profile's effective limits already contain it.
struct lifecycleProfileLimitClamp {
    std::string Field;
    std::int64_t Requested = 0;
    std::int64_t Effective = 0;

    static constexpr auto fields = json::fields(json::field("Field", &lifecycleProfileLimitClamp::Field),
        json::field("Requested", &lifecycleProfileLimitClamp::Requested),
        json::field("Effective", &lifecycleProfileLimitClamp::Effective));
};

struct lifecycleProfileFieldProvenance {
    std::string SourceScope;
    std::uint64_t SourceProfileID = 0;
    std::string State;
    bool Locked = false;
    std::string LockedByScope;
    std::uint64_t LockedByProfileID = 0;

    static constexpr auto fields
        = json::fields(json::field("SourceScope", &lifecycleProfileFieldProvenance::SourceScope),
            json::field("SourceProfileID", &lifecycleProfileFieldProvenance::SourceProfileID),
            json::field("State", &lifecycleProfileFieldProvenance::State),
            json::field("Locked", &lifecycleProfileFieldProvenance::Locked),
            json::optional("LockedByScope", &lifecycleProfileFieldProvenance::LockedByScope),
            json::optional("LockedByProfileID", &lifecycleProfileFieldProvenance::LockedByProfileID));
};

struct lifecycleProfileRejectedOverride {
    std::string Field;
    std::string RequestedScope;
    std::uint64_t RequestedProfile = 0;
    std::string LockedByScope;
    std::uint64_t LockedByProfile = 0;

    static constexpr auto fields = json::fields(json::field("Field", &lifecycleProfileRejectedOverride::Field),
        json::field("RequestedScope", &lifecycleProfileRejectedOverride::RequestedScope),
        json::field("RequestedProfile", &lifecycleProfileRejectedOverride::RequestedProfile),
        json::field("LockedByScope", &lifecycleProfileRejectedOverride::LockedByScope),
        json::field("LockedByProfile", &lifecycleProfileRejectedOverride::LockedByProfile));
};

struct lifecycleProfileSkillReference {
    std::uint64_t AISkillID = 0;
    std::optional<std::int64_t> PinnedVersion;
    std::int64_t Position = 0;
    std::int64_t Version = 0;
    std::string Name;
    std::string Body;
    std::string ContentHash;

    static constexpr auto fields = json::fields(json::field("AISkillID", &lifecycleProfileSkillReference::AISkillID),
        json::optional("PinnedVersion", &lifecycleProfileSkillReference::PinnedVersion),
        json::field("Position", &lifecycleProfileSkillReference::Position),
        json::optional("Version", &lifecycleProfileSkillReference::Version),
        json::optional("Name", &lifecycleProfileSkillReference::Name),
        json::optional("Body", &lifecycleProfileSkillReference::Body),
        json::optional("ContentHash", &lifecycleProfileSkillReference::ContentHash));
};

struct lifecycleResolvedProfile {
    std::string Role;
    std::string SourceScope;
    std::uint64_t TaskOwnerUserID = 0;
    std::uint64_t TenantID = 0;
    std::uint64_t AIProjectID = 0;
    std::uint64_t ConversationID = 0;
    std::string PermissionPosture;
    std::string WorkspaceAccess;
    lifecycleProfileExecutor RequestedExecutor;
    lifecycleProfileExecutor EffectiveExecutor;                      // blank if policy rejected the requested one
    std::vector<lifecycleProfileExecutor> ApprovedFallbackExecutors; // in order of preference
    std::vector<lifecycleProfileSkillReference> Skills;
    std::map<std::string, lifecycleProfileFieldProvenance> FieldProvenance;
    std::vector<lifecycleProfileRejectedOverride> RejectedOverrides;
    lifecycleProfileLimits RequestedLimits;
    lifecycleProfileLimits EffectiveLimits;
    std::vector<lifecycleProfileLimitClamp> LimitClamps;
    bool PreferenceApplied = false;
    bool PolicyLocked = false;
    std::string GovernanceReason; // why policy rejected the requested executor
    std::optional<std::int64_t> EffectiveMonthlyCapCents;

    static constexpr auto fields = json::fields(json::field("Role", &lifecycleResolvedProfile::Role),
        json::field("SourceScope", &lifecycleResolvedProfile::SourceScope),
        json::field("TaskOwnerUserID", &lifecycleResolvedProfile::TaskOwnerUserID),
        json::field("TenantID", &lifecycleResolvedProfile::TenantID),
        json::optional("AIProjectID", &lifecycleResolvedProfile::AIProjectID),
        json::optional("ConversationID", &lifecycleResolvedProfile::ConversationID),
        json::field("PermissionPosture", &lifecycleResolvedProfile::PermissionPosture),
        json::field("WorkspaceAccess", &lifecycleResolvedProfile::WorkspaceAccess),
        json::field("RequestedExecutor", &lifecycleResolvedProfile::RequestedExecutor),
        json::field("EffectiveExecutor", &lifecycleResolvedProfile::EffectiveExecutor),
        json::optional("ApprovedFallbackExecutors", &lifecycleResolvedProfile::ApprovedFallbackExecutors),
        json::field("Skills", &lifecycleResolvedProfile::Skills),
        json::field("FieldProvenance", &lifecycleResolvedProfile::FieldProvenance),
        json::field("RejectedOverrides", &lifecycleResolvedProfile::RejectedOverrides),
        json::field("RequestedLimits", &lifecycleResolvedProfile::RequestedLimits),
        json::field("EffectiveLimits", &lifecycleResolvedProfile::EffectiveLimits),
        json::field("LimitClamps", &lifecycleResolvedProfile::LimitClamps),
        json::field("PreferenceApplied", &lifecycleResolvedProfile::PreferenceApplied),
        json::field("PolicyLocked", &lifecycleResolvedProfile::PolicyLocked),
        json::optional("GovernanceReason", &lifecycleResolvedProfile::GovernanceReason),
        json::optional("EffectiveMonthlyCapCents", &lifecycleResolvedProfile::EffectiveMonthlyCapCents));
};

} // namespace zelvik::runs
