#include "lib/airuntimeprotocol/agentic_events.h"

#include "lib/airuntimeprotocol/identifiers.h"
#include "lib/airuntimeprotocol/versions.h"

#include <algorithm>
#include <set>

namespace zelvik::airuntimeprotocol {

Result<> CheckpointHandle::Validate() const
{
    TRY(validateAgenticSchemaVersion(SchemaVersion));
    bool const knownKind = text::isOneOf(
        Kind, { "manual", "accepted-plan", "before-mutation", "after-implementation", "successful-completion" });
    if (!isOpaqueId(ID) || !knownKind || !isOpaqueId(ArtifactID) || !isFingerprint(SHA256) || SourceEventSequence == 0)
        return fail("checkpoint handle is incomplete");
    if (!Restorable && text::isBlank(Reason))
        return fail("non-restorable checkpoint requires a reason");
    return {};
}

Result<> CheckpointEvent::Validate() const
{
    if (SchemaVersion != 0) {
        CheckpointHandle const handle { SchemaVersion, ID, Kind, ArtifactID, SHA256, SourceEventSequence, {},
            Restorable, Reason };
        return handle.Validate();
    }
    bool const enriched = !Kind.empty() || !ArtifactID.empty() || !SHA256.empty() || !Reason.empty()
        || SourceEventSequence != 0 || Restorable;
    if (!isOpaqueId(ID) || enriched)
        return fail("legacy checkpoint event contains unsupported enriched fields");
    return {};
}

Result<> ChildSessionEvent::Validate() const
{
    bool const complete = SchemaVersion == AgenticSchemaVersion
        && text::isOneOf(Kind, { "fork", "delegation", "restore" }) && isOpaqueId(ParentLogicalConversationID)
        && isOpaqueId(ParentAttemptID) && isOpaqueId(ChildLogicalConversationID) && isOpaqueId(ChildAttemptID)
        && !text::isBlank(Role) && isFingerprint(AuthorityFingerprint) && isFingerprint(ProfileFingerprint)
        && isFingerprint(BudgetFingerprint) && DelegationDepth > 0;
    if (!complete || ParentLogicalConversationID == ChildLogicalConversationID || ParentAttemptID == ChildAttemptID)
        return fail("child session event is incomplete or does not identify a child");
    if (Kind != "delegation" && !isOpaqueId(SourceCheckpointID))
        return fail("fork and restore child session events require a source checkpoint");
    return {};
}

Result<> CompactionEvent::Validate() const
{
    bool const complete = SchemaVersion == AgenticSchemaVersion && isOpaqueId(ID) && isOpaqueId(AttemptID)
        && isOpaqueId(CheckpointID) && isOpaqueId(ArtifactID) && isFingerprint(SHA256) && SourceStartSequence > 0
        && SourceEndSequence >= SourceStartSequence;
    if (!complete)
        return fail("compaction event is incomplete");
    return {};
}

Result<> ToolCatalogueEvent::Validate() const
{
    std::set<std::string_view> seen; // over all three lists
    auto const allNew = [&](std::vector<std::string> const& ids) {
        return std::ranges::all_of(ids, [&](auto const& id) { return isOpaqueId(id) && seen.insert(id).second; });
    };
    bool const valid = SchemaVersion == AgenticSchemaVersion && isFingerprint(Fingerprint) && isOpaqueId(ToolProfileID)
        && isFingerprint(AuthorityFingerprint) && allNew(AvailableToolIDs) && allNew(MissingRequiredToolIDs)
        && allNew(MissingOptionalToolIDs);
    if (!valid)
        return fail("tool catalogue event is incomplete or contains duplicate tool IDs");
    return {};
}

} // namespace zelvik::airuntimeprotocol
