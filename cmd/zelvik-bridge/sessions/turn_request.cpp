#include "sessions/turn_request.h"

#include "base/text.h"
#include "toolcontext/instructions.h"

namespace zelvik::sessions {

using namespace airuntimeprotocol;

namespace {

std::optional<ArtifactGenerationRequest> artifactRequestOf(localAIRuntimeTurnRequest const& turn)
{
    if (turn.ArtifactName.empty() && turn.ArtifactSize.empty() && turn.ArtifactCount <= 0 && !turn.AIProjectID
        && !turn.TicketID && !turn.ConversationID && !turn.SiteID)
        return std::nullopt;
    return ArtifactGenerationRequest { .Name = turn.ArtifactName,
        .Size = turn.ArtifactSize,
        .Count = turn.ArtifactCount,
        .AIProjectID = turn.AIProjectID,
        .TicketID = turn.TicketID,
        .ConversationID = turn.ConversationID,
        .SiteID = turn.SiteID };
}

std::string_view toolInstructionFor(ExecutionRequest const& request)
{
    if (isBuilderResource(request.ResourceType))
        return toolcontext::localBuilderInstruction(request.ResourceType == "site" ? "site" : "design");
    return toolcontext::localRuntimeToolInstruction(request.ToolProfileID);
}

} // namespace

bool isBuilderResource(std::string_view resourceType)
{
    return resourceType == "site" || resourceType == "design-system";
}

ExecutionRequest makeExecutionRequest(localAIRuntimeTurnRequest const& turn, runtime::localAIRuntimeScope scope,
    runtime::localAIRuntimeAdmission const& admission, ProviderInstance const& instance)
{
    auto const toolProfile = text::trim(admission.ToolProfile);
    ExecutionRequest request {
        .SchemaVersion = SchemaVersion,
        .RequestID = turn.RequestID,
        .TenantID = scope.TenantID,
        .UserID = scope.UserID,
        .LogicalConversationID = admission.LogicalConversationID,
        .SegmentID = admission.SegmentID,
        .ProviderInstanceID = instance.ID,
        .RunnerID = instance.RunnerID,
        .Profile = turn.Profile,
        .Operation = turn.Operation,
        .ModelID = admission.Model,
        .ReasoningEffort = turn.ReasoningEffort,
        .ServiceTier = turn.ServiceTier,
        .Controls = turn.Controls,
        .PermissionPosture = admission.PermissionPosture,
        .ResourceType = admission.ResourceType,
        .ResourceRef = admission.ResourceRef,
        .Instructions = turn.Instructions,
        .Input = turn.Input,
        .Attachments = turn.Attachments,
        .ArtifactRequest = artifactRequestOf(turn),
        .ToolProfileID = std::string(toolProfile == "none" ? "" : toolProfile),
        .Response = { turn.ResponseFormat, { turn.ResponseJSONSchema } },
    };
    if (auto const instruction = toolInstructionFor(request); !instruction.empty())
        request.Instructions = fmt::format("{}\n\n{}", instruction, request.Instructions);
    request.ApplyResourceContext();
    return request;
}

} // namespace zelvik::sessions
