// Event payloads for checkpoints, child sessions, compactions and tool catalogues. The bridge validates and stores
// them; none of its adapters produces them. Fingerprints and digests are 64 lowercase hexadecimal characters.
#pragma once

#include "base/json.h"

namespace zelvik::airuntimeprotocol {

// A versioned checkpoint in memory, with the provider's own reference to it.
struct CheckpointHandle {
    std::int64_t SchemaVersion = 0;
    std::string ID;
    std::string Kind;
    std::string ArtifactID;
    std::string SHA256;
    std::uint64_t SourceEventSequence = 0;
    std::string NativeCheckpointRef;
    bool Restorable = false;
    std::string Reason;

    Result<> Validate() const;
};

struct CheckpointEvent {
    std::int64_t SchemaVersion = 0; // 0 for the legacy form, which has only an id and a summary
    std::string ID;
    std::string Kind; // "manual", "accepted-plan", "before-mutation", "after-implementation", "successful-completion"
    std::string ArtifactID;
    std::string SHA256;
    std::uint64_t SourceEventSequence = 0;
    bool Restorable = false;
    std::string Reason; // why it cannot be restored
    std::string Summary;

    Result<> Validate() const;

    static constexpr auto fields = json::fields(json::optional("schemaVersion", &CheckpointEvent::SchemaVersion),
        json::field("id", &CheckpointEvent::ID), json::optional("kind", &CheckpointEvent::Kind),
        json::optional("artifactId", &CheckpointEvent::ArtifactID), json::optional("sha256", &CheckpointEvent::SHA256),
        json::optional("sourceEventSequence", &CheckpointEvent::SourceEventSequence),
        json::optional("restorable", &CheckpointEvent::Restorable), json::optional("reason", &CheckpointEvent::Reason),
        json::optional("summary", &CheckpointEvent::Summary));
};

struct ChildSessionEvent {
    std::int64_t SchemaVersion = 0;
    std::string Kind; // "fork", "delegation" or "restore"
    std::string ParentLogicalConversationID;
    std::string ParentAttemptID;
    std::string ChildLogicalConversationID;
    std::string ChildAttemptID;
    std::string Role;
    std::string SourceCheckpointID;
    std::string AuthorityFingerprint;
    std::string ProfileFingerprint;
    std::string BudgetFingerprint;
    std::int64_t DelegationDepth = 0;

    Result<> Validate() const;

    static constexpr auto fields = json::fields(json::field("schemaVersion", &ChildSessionEvent::SchemaVersion),
        json::field("kind", &ChildSessionEvent::Kind),
        json::field("parentLogicalConversationId", &ChildSessionEvent::ParentLogicalConversationID),
        json::field("parentAttemptId", &ChildSessionEvent::ParentAttemptID),
        json::field("childLogicalConversationId", &ChildSessionEvent::ChildLogicalConversationID),
        json::field("childAttemptId", &ChildSessionEvent::ChildAttemptID),
        json::field("role", &ChildSessionEvent::Role),
        json::optional("sourceCheckpointId", &ChildSessionEvent::SourceCheckpointID),
        json::field("authorityFingerprint", &ChildSessionEvent::AuthorityFingerprint),
        json::field("profileFingerprint", &ChildSessionEvent::ProfileFingerprint),
        json::field("budgetFingerprint", &ChildSessionEvent::BudgetFingerprint),
        json::field("delegationDepth", &ChildSessionEvent::DelegationDepth));
};

struct CompactionEvent {
    std::int64_t SchemaVersion = 0;
    std::string ID;
    std::string AttemptID;
    std::string CheckpointID;
    std::string ArtifactID;
    std::string SHA256;
    std::uint64_t SourceStartSequence = 0;
    std::uint64_t SourceEndSequence = 0;

    Result<> Validate() const;

    static constexpr auto fields = json::fields(json::field("schemaVersion", &CompactionEvent::SchemaVersion),
        json::field("id", &CompactionEvent::ID), json::field("attemptId", &CompactionEvent::AttemptID),
        json::field("checkpointId", &CompactionEvent::CheckpointID),
        json::field("artifactId", &CompactionEvent::ArtifactID), json::field("sha256", &CompactionEvent::SHA256),
        json::field("sourceStartSequence", &CompactionEvent::SourceStartSequence),
        json::field("sourceEndSequence", &CompactionEvent::SourceEndSequence));
};

struct ToolCatalogueEvent {
    std::int64_t SchemaVersion = 0;
    std::string Fingerprint;
    std::string ToolProfileID;
    std::string AuthorityFingerprint;
    std::vector<std::string> AvailableToolIDs;
    std::vector<std::string> MissingRequiredToolIDs;
    std::vector<std::string> MissingOptionalToolIDs;

    Result<> Validate() const;

    static constexpr auto fields = json::fields(json::field("schemaVersion", &ToolCatalogueEvent::SchemaVersion),
        json::field("fingerprint", &ToolCatalogueEvent::Fingerprint),
        json::field("toolProfileId", &ToolCatalogueEvent::ToolProfileID),
        json::field("authorityFingerprint", &ToolCatalogueEvent::AuthorityFingerprint),
        json::optional("availableToolIds", &ToolCatalogueEvent::AvailableToolIDs),
        json::optional("missingRequiredToolIds", &ToolCatalogueEvent::MissingRequiredToolIDs),
        json::optional("missingOptionalToolIds", &ToolCatalogueEvent::MissingOptionalToolIDs));
};

} // namespace zelvik::airuntimeprotocol
