// The records that the ledger takes and returns.
#pragma once

#include "lib/airuntimeprotocol/execution_request.h"

namespace zelvik::runtime {

// The signed-in account. Every ledger row belongs to one; a row of another account counts as missing.
struct localAIRuntimeScope {
    std::uint64_t TenantID = 0;
    std::uint64_t UserID = 0;

    bool valid() const { return TenantID != 0 && UserID != 0; }
};

// Names a turn, or the session or segment that an operation is about. Operations ignore the ids that they don't need.
struct TurnKey {
    localAIRuntimeScope scope;
    std::string sessionId;
    std::string segmentId;
    std::string requestId; // of the turn
};

// Names one approval or question.
struct InteractionID {
    std::string sessionId;
    std::string kind; // "approval" or "question"
    std::string requestKey;
};

struct localAIRuntimeAdmissionRequest {
    std::string ClientRequestID;           // the idempotency key of the session
    std::string TransitionClientRequestID; // the idempotency key of a segment selection made with the admission
    std::string LogicalConversationID;     // generated when empty
    std::string Feature;
    std::string Surface;
    std::string ProviderInstanceID;
    std::string Model;
    std::string PermissionPosture; // empty means "ask"
    std::string ToolProfile;
    std::string DataPolicy;
    std::string ResourceType;
    std::string ResourceRef;

    using Self = localAIRuntimeAdmissionRequest;
    static constexpr auto fields = json::fields(json::field("ClientRequestID", &Self::ClientRequestID),
        json::optional("TransitionClientRequestID", &Self::TransitionClientRequestID),
        json::optional("LogicalConversationID", &Self::LogicalConversationID), json::field("Feature", &Self::Feature),
        json::field("Surface", &Self::Surface), json::field("ProviderInstanceID", &Self::ProviderInstanceID),
        json::optional("Model", &Self::Model), json::field("PermissionPosture", &Self::PermissionPosture),
        json::optional("ToolProfile", &Self::ToolProfile), json::optional("DataPolicy", &Self::DataPolicy),
        json::optional("ResourceType", &Self::ResourceType), json::optional("ResourceRef", &Self::ResourceRef));
};

// A session with its current segment.
struct localAIRuntimeAdmission {
    std::string ID;
    std::string SegmentID;
    std::string ProviderInstanceID;
    std::string LogicalConversationID;
    std::string Feature;
    std::string Surface;
    std::string Status;
    std::string PermissionPosture;
    std::string ToolProfile;
    std::string DataPolicy;
    std::string ResourceType;
    std::string ResourceRef;
    std::string Provider;
    std::string Model;
    std::string Location;
    std::string RunnerRef;
    std::uint64_t LastEventSequence = 0;
    bool SegmentResumable = false; // the segment has a native session reference
    airuntimeprotocol::RuntimeCapabilities ProviderCapabilities;
    bool ProviderIdentityHealed = false; // this admission rewrote the segment's provider; not serialised

    using Self = localAIRuntimeAdmission;
    static constexpr auto fields = json::fields(json::field("ID", &Self::ID),
        json::field("SegmentID", &Self::SegmentID), json::field("ProviderInstanceID", &Self::ProviderInstanceID),
        json::field("LogicalConversationID", &Self::LogicalConversationID), json::field("Feature", &Self::Feature),
        json::field("Surface", &Self::Surface), json::field("Status", &Self::Status),
        json::field("PermissionPosture", &Self::PermissionPosture), json::optional("ToolProfile", &Self::ToolProfile),
        json::optional("DataPolicy", &Self::DataPolicy), json::optional("ResourceType", &Self::ResourceType),
        json::optional("ResourceRef", &Self::ResourceRef), json::field("Provider", &Self::Provider),
        json::optional("Model", &Self::Model), json::field("Location", &Self::Location),
        json::field("RunnerRef", &Self::RunnerRef), json::field("LastEventSequence", &Self::LastEventSequence),
        json::field("SegmentResumable", &Self::SegmentResumable),
        json::field("ProviderCapabilities", &Self::ProviderCapabilities));
};

struct localAIRuntimeSegmentTransitionRequest {
    std::string ClientRequestID; // the idempotency key of the selection
    std::string ProviderInstanceID;
    std::string Model;

    using Self = localAIRuntimeSegmentTransitionRequest;
    static constexpr auto fields = json::fields(json::field("ClientRequestID", &Self::ClientRequestID),
        json::field("ProviderInstanceID", &Self::ProviderInstanceID), json::optional("Model", &Self::Model));
};

// One choice of provider and model within a session.
struct localAIRuntimeSegment {
    std::string ID;
    std::string SessionID;
    std::uint64_t Sequence = 0; // from 1; the highest is the current segment
    std::string ProviderInstanceID;
    std::string Provider;
    std::string RunnerRef;
    std::string Model;
    std::string NativeSessionRef; // sealed; empty when there is none
};

// A session's row and that of its current segment.
struct StoredSession {
    std::string ClientRequestID;
    localAIRuntimeAdmission admission; // without Location and ProviderCapabilities, which are not stored
    localAIRuntimeSegment segment;
};

// The statuses that the runtime gives a turn. All but the first two are final.
namespace TurnStatus {
inline constexpr char running[] = "running";
inline constexpr char recovering[] = "recovering"; // cut off by a restart, and can be continued
inline constexpr char completed[] = "completed";
inline constexpr char failed[] = "failed";
inline constexpr char interrupted[] = "interrupted";
inline constexpr char outcomeUnknown[] = "outcome_unknown";
}

// The turn's status after one more event of its provider. It starts as "running"; "failed" overrides "interrupted",
// which overrides "completed".
std::string_view localAIRuntimeTurnStatus(std::string_view current, airuntimeprotocol::EventEnvelope const&);

struct BegunTurn {
    std::uint64_t firstSequence = 0; // 0 until the input event is stored
    std::uint64_t lastSequence = 0;  // 0 until the turn has ended or been classified
    bool existed = false;
};

// A turn that was cut off by a restart and can be continued.
struct localAIRuntimeRecovery {
    TurnKey key;
    std::string ProviderID;  // the provider instance
    std::string NativeRef;   // empty when the provider was never started
    std::string EffectState; // "admitted" or "started"
    airuntimeprotocol::ExecutionRequest Request;
};

// The user's answer to an approval (Decision, Scope) or a question (Answer).
struct localAIRuntimeResolution {
    std::string Decision;
    std::string Scope;
    std::string Answer;

    using Self = localAIRuntimeResolution;
    static constexpr auto fields = json::fields(json::optional("Decision", &Self::Decision),
        json::optional("Scope", &Self::Scope), json::optional("Answer", &Self::Answer));
};

struct ResolvedRequest {
    std::string segmentId; // of the event that asked
    bool alreadyResolved = false;
};

} // namespace zelvik::runtime
