// A request to run one turn, on any provider.
#pragma once

#include "base/json.h"
#include "lib/airuntimeprotocol/event_envelope.h"
#include "lib/airuntimeprotocol/lifecycle_delegation.h"
#include "lib/airuntimeprotocol/provider_instance.h"

#include <functional>

namespace zelvik::airuntimeprotocol {

// The options of an image operation, and the cloud records that the image belongs to.
struct ArtifactGenerationRequest {
    std::string Name;
    std::string Size;       // "1024x1024", "1024x1536" or "1536x1024"
    std::int64_t Count = 0; // 0 to 4
    std::uint64_t AIProjectID = 0;
    std::uint64_t TicketID = 0;
    std::uint64_t ConversationID = 0;
    std::uint64_t SiteID = 0;

    static constexpr auto fields = json::fields(json::optional("name", &ArtifactGenerationRequest::Name),
        json::optional("size", &ArtifactGenerationRequest::Size),
        json::optional("count", &ArtifactGenerationRequest::Count),
        json::optional("aiProjectId", &ArtifactGenerationRequest::AIProjectID),
        json::optional("ticketId", &ArtifactGenerationRequest::TicketID),
        json::optional("conversationId", &ArtifactGenerationRequest::ConversationID),
        json::optional("siteId", &ArtifactGenerationRequest::SiteID));
};

struct ResponseContract {
    std::string Format;   // empty, "text" or "json"
    json::Raw JSONSchema; // an object; only with the format "json"

    Result<> Validate() const;

    static constexpr auto fields = json::fields(json::optional("format", &ResponseContract::Format),
        json::optional("jsonSchema", &ResponseContract::JSONSchema));
};

// Adds an event to a running turn. A blank event id is replaced by a generated one.
using EventSink = std::function<void(std::string eventId, std::string kind, EventData)>;

struct ExecutionRequest {
    std::int64_t SchemaVersion = 0;
    std::string RequestID;
    std::uint64_t TenantID = 0;
    std::uint64_t UserID = 0;
    std::string LogicalConversationID;
    std::string SegmentID; // adapters key their running turns by it
    std::string ProviderInstanceID;
    std::string RunnerID;
    std::string WorkingDirectory;       // as the bridge sees it
    std::string NativeWorkingDirectory; // as the provider's tool sees it; not serialised
    std::string Profile;                // "chat", "site", "coding", "design", "document", "automation" or "structured"
    std::string Operation;              // "respond", "generate-image" or "edit-image"
    std::string ModelID;                // empty for the provider's default
    std::string ReasoningEffort;
    std::string ServiceTier;                     // empty or "fast"
    std::map<std::string, std::string> Controls; // control id to option id
    std::int64_t MaxTokenBudget = 0;             // 0 for no limit
    std::int64_t MaxCostMicros = 0;              // 0 for no limit
    std::int64_t BaselineTokens = 0;             // spent before this turn
    std::int64_t BaselineCostMicros = 0;
    std::string PermissionPosture; // "ask", "auto", "auto-outward" or "auto-accept-edits"
    std::string ResourceType;
    std::string ResourceRef;
    std::string Instructions;
    std::string Input;
    std::string TypedInput; // the part of it that the user has typed, if it may name files of a project; not serialised
    std::vector<AttachmentRef> Attachments;
    std::optional<ArtifactGenerationRequest> ArtifactRequest;
    std::string ToolProfileID;
    std::uint64_t ToolCatalogueSnapshotID = 0;
    std::string ToolCatalogueHash;
    ResponseContract Response;
    std::string ResumeCursor;                       // the provider's native session reference
    std::string WorkspaceAccess;                    // empty, "workspace-write" or "read-only"
    std::map<std::string, std::string> Environment; // for what Claude Code or Codex runs in this turn; not serialised
    EventSink Emit;                                 // set by the adapter for its provider call; not serialised
    std::optional<lifecycleCloudExecution> LifecycleExecution; // for the hosted adapter; not serialised

    // Whether the request may be handed to a provider with these capabilities.
    Result<> Validate(RuntimeCapabilities const&) const;

    // Puts a line that names the resource in front of the instructions, when there is a resource.
    void ApplyResourceContext();

    // A copy with Controls folded into ReasoningEffort and ServiceTier, checked against the instance's models.
    Result<ExecutionRequest> ResolveModelControls(ProviderInstance const&) const;

    // Whether the adapter itself allows what the tool asks for: nobody is there to ask, and the caller lets it act. In
    // every other turn the adapter passes each request on, so that one place decides for all tools.
    bool ActsUnattended() const;

    // The folder that the provider's tool runs in.
    std::string ExecutionWorkingDirectory() const;

    static constexpr auto fields = json::fields(json::field("schemaVersion", &ExecutionRequest::SchemaVersion),
        json::field("requestId", &ExecutionRequest::RequestID), json::field("tenantId", &ExecutionRequest::TenantID),
        json::field("userId", &ExecutionRequest::UserID),
        json::field("logicalConversationId", &ExecutionRequest::LogicalConversationID),
        json::field("segmentId", &ExecutionRequest::SegmentID),
        json::field("providerInstanceId", &ExecutionRequest::ProviderInstanceID),
        json::field("runnerId", &ExecutionRequest::RunnerID),
        json::optional("workingDirectory", &ExecutionRequest::WorkingDirectory),
        json::field("profile", &ExecutionRequest::Profile), json::field("operation", &ExecutionRequest::Operation),
        json::optional("modelId", &ExecutionRequest::ModelID),
        json::optional("reasoningEffort", &ExecutionRequest::ReasoningEffort),
        json::optional("serviceTier", &ExecutionRequest::ServiceTier),
        json::optional("controls", &ExecutionRequest::Controls),
        json::optional("maxTokenBudget", &ExecutionRequest::MaxTokenBudget),
        json::optional("maxCostMicros", &ExecutionRequest::MaxCostMicros),
        json::optional("baselineTokens", &ExecutionRequest::BaselineTokens),
        json::optional("baselineCostMicros", &ExecutionRequest::BaselineCostMicros),
        json::field("permissionPosture", &ExecutionRequest::PermissionPosture),
        json::optional("resourceType", &ExecutionRequest::ResourceType),
        json::optional("resourceRef", &ExecutionRequest::ResourceRef),
        json::optional("instructions", &ExecutionRequest::Instructions), json::field("input", &ExecutionRequest::Input),
        json::optional("attachments", &ExecutionRequest::Attachments),
        json::optional("artifactRequest", &ExecutionRequest::ArtifactRequest),
        json::optional("toolProfileId", &ExecutionRequest::ToolProfileID),
        json::optional("toolCatalogueSnapshotId", &ExecutionRequest::ToolCatalogueSnapshotID),
        json::optional("toolCatalogueHash", &ExecutionRequest::ToolCatalogueHash),
        json::field("response", &ExecutionRequest::Response),
        json::optional("resumeCursor", &ExecutionRequest::ResumeCursor),
        json::optional("workspaceAccess", &ExecutionRequest::WorkspaceAccess));
};

bool ValidWorkspaceAccess(std::string_view);                                  // the empty text is not valid
bool ValidResourceContext(std::string_view type, std::string_view reference); // both empty is valid

} // namespace zelvik::airuntimeprotocol
