#include "lib/airuntimeprotocol/event_envelope.h"

#include "lib/airuntimeprotocol/identifiers.h"

#include <algorithm>

namespace zelvik::airuntimeprotocol {

namespace {

template <std::string EventData::*field>
Result<> requireText(EventData const& data)
{
    if (text::isBlank(data.*field))
        return fail("event text is required");
    return {};
}

Result<> validateMessage(EventData const& data, bool hasText)
{
    if (!hasText && data.Attachments.empty())
        return fail("message event needs text or an attachment");
    if (!text::isOneOf(data.Role, { "", "user", "assistant", "system" }))
        return fail("message event role is not supported");
    for (auto const& attachment : data.Attachments) {
        if (!attachment.validateReference())
            return fail("message event attachment reference is invalid");
    }
    return {};
}

Result<> validateDelta(EventData const& data)
{
    return validateMessage(data, !data.Text.empty()); // a lone blank is a piece of the text
}

Result<> validateCompletedMessage(EventData const& data)
{
    return validateMessage(data, !text::isBlank(data.Text));
}

Result<> validateTool(EventData const& data)
{
    if (!data.Tool || anyBlank(data.Tool->CallID, data.Tool->Name))
        return fail("tool event payload is incomplete");
    return {};
}

Result<> validateUsage(EventData const& data)
{
    if (!data.Usage)
        return fail("usage event payload is required");
    return data.Usage->Validate();
}

Result<> validateApproval(EventData const& data)
{
    if (!data.Approval || anyBlank(data.Approval->RequestID, data.Approval->Action))
        return fail("approval event payload is incomplete");
    return {};
}

Result<> validateQuestion(EventData const& data)
{
    if (!data.Question || anyBlank(data.Question->RequestID, data.Question->Prompt))
        return fail("question event payload is incomplete");
    return {};
}

bool isValidProvenance(ArtifactProvenanceEvent const& provenance)
{
    return !anyBlank(provenance.Provider, provenance.Adapter, provenance.Model) && provenance.Provider.size() <= 50
        && provenance.Adapter.size() <= 64 && provenance.Model.size() <= 160;
}

Result<> validateArtifact(EventData const& data)
{
    if (!data.Artifact)
        return fail("artifact event payload is required");
    if (!data.Artifact->validateReference())
        return fail("artifact event reference is invalid");
    if (data.Provenance && !isValidProvenance(*data.Provenance))
        return fail("artifact event provenance is invalid");
    return {};
}

Result<> validateHandoff(EventData const& data)
{
    if (!data.Handoff || anyBlank(data.Handoff->ID, data.Handoff->SourceSegmentID, data.Handoff->DestinationSegmentID))
        return fail("handoff event payload is incomplete");
    return {};
}

template <class Payload>
Result<> validatePayload(std::string_view name, std::optional<Payload> const& payload)
{
    if (!payload)
        return fail("{} event payload is incomplete", name);
    return within(fmt::format("{} event payload", name), payload->Validate());
}

Result<> validateCheckpoint(EventData const& data)
{
    return validatePayload("checkpoint", data.Checkpoint);
}

Result<> validateRestoredCheckpoint(EventData const& data)
{
    TRY(validateCheckpoint(data));
    if (data.Checkpoint->SchemaVersion != AgenticSchemaVersion)
        return fail("checkpoint restored event requires the versioned checkpoint contract");
    return {};
}

Result<> validateCompaction(EventData const& data)
{
    return validatePayload("compaction", data.Compaction);
}

Result<> validateChildSession(EventData const& data)
{
    return validatePayload("child session", data.ChildSession);
}

Result<> validateFork(EventData const& data)
{
    TRY(validateChildSession(data));
    if (data.ChildSession->Kind != "fork")
        return fail("session fork event requires fork child kind");
    return {};
}

Result<> validateToolCatalogue(EventData const& data)
{
    return validatePayload("tool catalogue", data.ToolCatalogue);
}

struct KindRule {
    std::string_view kind;
    Result<> (*validate)(EventData const&);
};

constexpr KindRule kindRules[] = {
    { EventKind::error, requireText<&EventData::Message> },
    { EventKind::statusChanged, requireText<&EventData::Status> },
    { EventKind::messageDelta, validateDelta },
    { EventKind::messageCompleted, validateCompletedMessage },
    { EventKind::reasoningSummary, requireText<&EventData::Summary> },
    { EventKind::planUpdated, requireText<&EventData::Summary> },
    { EventKind::progressUpdated, requireText<&EventData::Summary> },
    { EventKind::toolStarted, validateTool },
    { EventKind::toolCompleted, validateTool },
    { EventKind::toolFailed, validateTool },
    { EventKind::usageUpdated, validateUsage },
    { EventKind::approvalRequested, validateApproval },
    { EventKind::approvalResolved, validateApproval },
    { EventKind::questionRequested, validateQuestion },
    { EventKind::questionResolved, validateQuestion },
    { EventKind::artifactCreated, validateArtifact },
    { EventKind::handoffCreated, validateHandoff },
    { EventKind::checkpointCreated, validateCheckpoint },
    { EventKind::checkpointRestored, validateRestoredCheckpoint },
    { EventKind::compactionCreated, validateCompaction },
    { EventKind::sessionForked, validateFork },
    { EventKind::sessionChildCreated, validateChildSession },
    { EventKind::toolCatalogueResolved, validateToolCatalogue },
};

} // namespace

Result<> EventEnvelope::Validate() const
{
    TRY(validateSchemaVersion(SchemaVersion));
    if (anyBlank(EventID, LogicalConversationID, SegmentID))
        return fail("event identity is incomplete");
    if (Sequence == 0)
        return fail("event sequence must be positive");
    if (OccurredAt == Time {})
        return fail("event occurrence time is required");
    auto const rule = std::ranges::find(kindRules, Kind, &KindRule::kind);
    if (rule == std::end(kindRules))
        return fail("event kind is not supported");
    return rule->validate(Data);
}

Result<> UsageEvent::Validate() const
{
    auto const [least, most] = std::minmax(
        { InputTokens, OutputTokens, CachedTokens, ContextInputTokens, ContextCachedTokens, ContextMaxTokens });
    if (least < 0 || CostMicros < 0)
        return fail("usage event counts cannot be negative");
    if (CacheSplit && (CacheSplit->ReadTokens < 0 || CacheSplit->WriteTokens < 0))
        return fail("usage event cache split cannot be negative");
    if (most > MaxUsageTokens)
        return fail("usage event token counts exceed the supported ceiling");
    if (CostMicros > MaxUsageCostMicros)
        return fail("usage event cost exceeds the supported ceiling");
    return {};
}

void UsageEvent::SanitizeCacheSplit()
{
    if (!CacheSplit)
        return;
    auto const [reads, writes] = *CacheSplit;
    // Subtracts, because the sum of two counts from a provider can overflow.
    if (reads < 0 || writes < 0 || reads > CachedTokens || writes != CachedTokens - reads)
        CacheSplit.reset();
}

} // namespace zelvik::airuntimeprotocol
