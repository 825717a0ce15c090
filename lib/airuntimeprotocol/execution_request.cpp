#include "lib/airuntimeprotocol/execution_request.h"

#include "lib/airuntimeprotocol/identifiers.h"

namespace zelvik::airuntimeprotocol {

namespace {

constexpr std::size_t maxControlSelections = 16;

Result<> validateControls(ExecutionRequest const& request, RuntimeCapabilities const& capabilities)
{
    if (!request.ServiceTier.empty() && !capabilities.ModelControls)
        return fail("provider does not support execution service tier controls");
    if (!request.Controls.empty() && !capabilities.ModelControls)
        return fail("provider does not support model controls");
    if (request.Controls.size() > maxControlSelections)
        return fail("too many model control selections");
    for (auto const& [control, option] : request.Controls) {
        if (!isControlSafe(control) || !isControlSafe(option))
            return fail("model control selection is invalid");
    }
    return {};
}

bool hasBudgetLeft(std::int64_t limit, std::int64_t spent)
{
    return spent >= 0 && (limit == 0 || spent < limit);
}

Result<> validateOperation(std::string_view operation, RuntimeCapabilities const& capabilities)
{
    if (operation == "respond" && !capabilities.TextOutput)
        return fail("provider does not support text output");
    if (operation == "generate-image" && !capabilities.ImageGeneration)
        return fail("provider does not support image generation");
    if (operation == "edit-image" && !capabilities.ImageEdit)
        return fail("provider does not support image editing");
    if (!text::isOneOf(operation, { "respond", "generate-image", "edit-image" }))
        return fail("execution operation is not supported");
    return {};
}

Result<> validateTools(ExecutionRequest const& request, RuntimeCapabilities const& capabilities)
{
    if (!request.ToolProfileID.empty() && !capabilities.Tools)
        return fail("provider does not support tools");
    if ((request.ToolCatalogueSnapshotID == 0) != text::isBlank(request.ToolCatalogueHash))
        return fail("execution tool catalogue binding is incomplete");
    if (!request.ToolCatalogueHash.empty() && !isFingerprint(request.ToolCatalogueHash))
        return fail("execution tool catalogue hash is invalid");
    return {};
}

Result<> validateArtifactRequest(ArtifactGenerationRequest const& artifact, std::string_view operation)
{
    bool const hasOptions = !artifact.Name.empty() || !artifact.Size.empty() || artifact.Count != 0;
    if (hasOptions && !text::isOneOf(operation, { "generate-image", "edit-image" }))
        return fail("artifact generation options require an image operation");
    if (artifact.Count < 0 || artifact.Count > 4)
        return fail("artifact generation count cannot exceed four");
    if (!text::isOneOf(artifact.Size, { "", "1024x1024", "1024x1536", "1536x1024" }))
        return fail("artifact generation size is not supported");
    return {};
}

bool isJsonObject(std::string_view document)
{
    json::Reader reader(text::trim(document));
    return reader.skipValue().starts_with('{') && reader.finish();
}

} // namespace

Result<> ExecutionRequest::Validate(RuntimeCapabilities const& capabilities) const
{
    TRY(validateControls(*this, capabilities));
    if (!hasBudgetLeft(MaxTokenBudget, BaselineTokens) || !hasBudgetLeft(MaxCostMicros, BaselineCostMicros))
        return fail("execution budget is invalid or exhausted");
    TRY(validateSchemaVersion(SchemaVersion));
    if (anyBlank(RequestID, LogicalConversationID, SegmentID, ProviderInstanceID, RunnerID) || !TenantID || !UserID)
        return fail("execution request identity is incomplete");
    if (!text::isOneOf(Profile, { "chat", "site", "coding", "design", "document", "automation", "structured" }))
        return fail("execution profile is not supported");
    TRY(validateOperation(Operation, capabilities));
    if (!text::isOneOf(PermissionPosture, { "ask", "auto", "auto-outward", "auto-accept-edits" }))
        return fail("permission posture is not supported");
    if (!ServiceTier.empty() && ServiceTier != "fast")
        return fail("execution service tier is not supported");
    if (!WorkspaceAccess.empty() && !ValidWorkspaceAccess(WorkspaceAccess))
        return fail("workspace access is not supported");
    if (!ValidResourceContext(ResourceType, ResourceRef))
        return fail("execution resource context is invalid");
    if (text::isBlank(Input) && Attachments.empty())
        return fail("execution request needs input or an attachment");
    TRY(validateTools(*this, capabilities));
    if ((Response.Format == "json" || !Response.JSONSchema.text.empty()) && !capabilities.StructuredOutput)
        return fail("provider does not support structured output");
    if (!ResumeCursor.empty() && !capabilities.Resume)
        return fail("provider does not support resume");
    for (std::size_t i = 0; i < Attachments.size(); ++i)
        TRY(within(fmt::format("attachment {}", i), Attachments[i].Validate(capabilities)));
    TRY(Response.Validate());
    if (ArtifactRequest)
        TRY(validateArtifactRequest(*ArtifactRequest, Operation));
    return {};
}

void ExecutionRequest::ApplyResourceContext()
{
    if (ResourceType.empty() || ResourceRef.empty())
        return;
    Instructions = fmt::format("Zelvik resource context (trusted): {}:{}{}{}", ResourceType, ResourceRef,
        Instructions.empty() ? "" : "\n\n", Instructions);
}

bool ExecutionRequest::ActsUnattended() const
{
    return Profile == "structured" && WorkspaceAccess != "read-only"
        && text::isOneOf(PermissionPosture, { "auto", "auto-outward" });
}

std::string ExecutionRequest::ExecutionWorkingDirectory() const
{
    return text::firstNonBlank({ NativeWorkingDirectory, WorkingDirectory });
}

Result<> ResponseContract::Validate() const
{
    if (!text::isOneOf(Format, { "", "text", "json" }))
        return fail("response format is not supported");
    if (JSONSchema.empty())
        return {};
    if (Format != "json")
        return fail("JSON schema requires json response format");
    if (!isJsonObject(JSONSchema.text))
        return fail("response JSON schema must be an object");
    return {};
}

bool ValidWorkspaceAccess(std::string_view access)
{
    return access == "workspace-write" || access == "read-only";
}

bool ValidResourceContext(std::string_view type, std::string_view reference)
{
    constexpr std::string_view punctuation = "._:/-";
    return type.empty() == reference.empty() && type.size() <= 128 && reference.size() <= 512
        && text::isAlphanumericOr(type, punctuation) && text::isAlphanumericOr(reference, punctuation);
}

} // namespace zelvik::airuntimeprotocol
