// What a page sends to run a turn, and the execution request that is made of it.
#pragma once

#include "runtime/ledger_records.h"

namespace zelvik::sessions {

struct localAIRuntimePageContext {
    std::string SelectedBlockID;
    std::string SelectedElementKey;
    std::string Route;
    std::string PageType;
    std::uint64_t RecordID = 0;
    std::uint64_t SpaceID = 0;

    using Self = localAIRuntimePageContext;
    static constexpr auto fields = json::fields(json::optional("SelectedBlockID", &Self::SelectedBlockID),
        json::optional("SelectedElementKey", &Self::SelectedElementKey), json::optional("Route", &Self::Route),
        json::optional("PageType", &Self::PageType), json::optional("RecordID", &Self::RecordID),
        json::optional("SpaceID", &Self::SpaceID));
};

struct localAIRuntimeTurnRequest {
    std::string SegmentID; // must be the session's current segment
    std::string RequestID; // the idempotency key of the turn
    std::string Profile;
    std::string Operation;
    std::string Input;
    std::string Instructions;
    std::string ReasoningEffort;
    std::string ServiceTier;
    std::map<std::string, std::string> Controls;
    std::vector<airuntimeprotocol::AttachmentRef> Attachments;
    std::string ResponseFormat;
    std::string ResponseJSONSchema;
    bool Resume = false; // continue the provider's own session

    // The artifact request.
    std::string ArtifactName;
    std::string ArtifactSize;
    std::int64_t ArtifactCount = 0;
    std::uint64_t AIProjectID = 0;
    std::uint64_t TicketID = 0;
    std::uint64_t ConversationID = 0;
    std::uint64_t SiteID = 0;

    // Pages send these, and an unknown key would be an error. They are not used.
    std::optional<localAIRuntimePageContext> PageContext;
    std::vector<std::string> SkillKeys;
    std::string ToolProfileID;

    using Self = localAIRuntimeTurnRequest;
    static constexpr auto fields = json::fields(json::field("SegmentID", &Self::SegmentID),
        json::field("RequestID", &Self::RequestID), json::field("Profile", &Self::Profile),
        json::field("Operation", &Self::Operation), json::field("Input", &Self::Input),
        json::optional("Instructions", &Self::Instructions), json::optional("ReasoningEffort", &Self::ReasoningEffort),
        json::optional("ServiceTier", &Self::ServiceTier), json::optional("Controls", &Self::Controls),
        json::optional("Attachments", &Self::Attachments), json::optional("ResponseFormat", &Self::ResponseFormat),
        json::optional("ResponseJSONSchema", &Self::ResponseJSONSchema), json::field("Resume", &Self::Resume),
        json::optional("ArtifactName", &Self::ArtifactName), json::optional("ArtifactSize", &Self::ArtifactSize),
        json::optional("ArtifactCount", &Self::ArtifactCount), json::optional("AIProjectID", &Self::AIProjectID),
        json::optional("TicketID", &Self::TicketID), json::optional("ConversationID", &Self::ConversationID),
        json::optional("SiteID", &Self::SiteID), json::optional("PageContext", &Self::PageContext),
        json::optional("SkillKeys", &Self::SkillKeys), json::optional("ToolProfileID", &Self::ToolProfileID));
};

// Whether a session on this type of resource works with the site or design builder.
bool isBuilderResource(std::string_view resourceType);

// Its instructions read: the resource, how to use Zelvik's tools, the page's own instructions.
airuntimeprotocol::ExecutionRequest makeExecutionRequest(localAIRuntimeTurnRequest const&, runtime::localAIRuntimeScope,
    runtime::localAIRuntimeAdmission const&, airuntimeprotocol::ProviderInstance const&);

} // namespace zelvik::sessions
