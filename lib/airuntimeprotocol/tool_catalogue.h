// The tools that a turn is authorised to use, as a catalogue resolver is asked for them and reports them.
#pragma once

#include "base/json.h"

namespace zelvik::airuntimeprotocol {

struct ToolCatalogueRequest {
    std::int64_t SchemaVersion = 0;
    std::string RequestID;
    std::uint64_t TenantID = 0;
    std::uint64_t UserID = 0;
    std::string AuthorityFingerprint;
    std::string LogicalConversationID;
    std::string ToolProfileID;
    std::string ResourceType;
    std::string ResourceRef;
    std::vector<std::string> RequiredToolIDs;
    std::vector<std::string> OptionalToolIDs;

    static constexpr auto fields = json::fields(json::field("schemaVersion", &ToolCatalogueRequest::SchemaVersion),
        json::field("requestId", &ToolCatalogueRequest::RequestID),
        json::field("tenantId", &ToolCatalogueRequest::TenantID), json::field("userId", &ToolCatalogueRequest::UserID),
        json::field("authorityFingerprint", &ToolCatalogueRequest::AuthorityFingerprint),
        json::field("logicalConversationId", &ToolCatalogueRequest::LogicalConversationID),
        json::field("toolProfileId", &ToolCatalogueRequest::ToolProfileID),
        json::optional("resourceType", &ToolCatalogueRequest::ResourceType),
        json::optional("resourceRef", &ToolCatalogueRequest::ResourceRef),
        json::optional("requiredToolIds", &ToolCatalogueRequest::RequiredToolIDs),
        json::optional("optionalToolIds", &ToolCatalogueRequest::OptionalToolIDs));
};

struct ToolDescriptor {
    std::string StableID;
    std::string Name;
    std::string Description;
    json::Raw InputSchema;
    std::string SchemaHash;
    std::string Mutability;
    std::string AuthorizationScope;
    std::string Source;

    static constexpr auto fields = json::fields(json::field("stableId", &ToolDescriptor::StableID),
        json::field("name", &ToolDescriptor::Name), json::optional("description", &ToolDescriptor::Description),
        json::field("inputSchema", &ToolDescriptor::InputSchema),
        json::field("schemaHash", &ToolDescriptor::SchemaHash), json::field("mutability", &ToolDescriptor::Mutability),
        json::field("authorizationScope", &ToolDescriptor::AuthorizationScope),
        json::field("source", &ToolDescriptor::Source));
};

struct ToolCatalogueSnapshot {
    std::int64_t SchemaVersion = 0;
    std::string RequestID;
    std::uint64_t TenantID = 0;
    std::uint64_t UserID = 0;
    std::string LogicalConversationID;
    std::string ToolProfileID;
    std::string AuthorityFingerprint;
    std::string Fingerprint;
    Time CapturedAt;
    std::vector<ToolDescriptor> Tools;
    std::vector<std::string> RequiredToolIDs;
    std::vector<std::string> OptionalToolIDs;
    std::vector<std::string> MissingRequiredToolIDs;
    std::vector<std::string> MissingOptionalToolIDs;

    static constexpr auto fields = json::fields(json::field("schemaVersion", &ToolCatalogueSnapshot::SchemaVersion),
        json::field("requestId", &ToolCatalogueSnapshot::RequestID),
        json::field("tenantId", &ToolCatalogueSnapshot::TenantID),
        json::field("userId", &ToolCatalogueSnapshot::UserID),
        json::field("logicalConversationId", &ToolCatalogueSnapshot::LogicalConversationID),
        json::field("toolProfileId", &ToolCatalogueSnapshot::ToolProfileID),
        json::field("authorityFingerprint", &ToolCatalogueSnapshot::AuthorityFingerprint),
        json::field("fingerprint", &ToolCatalogueSnapshot::Fingerprint),
        json::field("capturedAt", &ToolCatalogueSnapshot::CapturedAt),
        json::nullable("tools", &ToolCatalogueSnapshot::Tools),
        json::optional("requiredToolIds", &ToolCatalogueSnapshot::RequiredToolIDs),
        json::optional("optionalToolIds", &ToolCatalogueSnapshot::OptionalToolIDs),
        json::optional("missingRequiredToolIds", &ToolCatalogueSnapshot::MissingRequiredToolIDs),
        json::optional("missingOptionalToolIds", &ToolCatalogueSnapshot::MissingOptionalToolIDs));
};

} // namespace zelvik::airuntimeprotocol
