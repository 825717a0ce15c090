// The fake cloud's routes for the AI runtime.

#include "base/crypto.h"
#include "lib/remotehost/offline_grant.h"
#include "testing/cloud_service.h"

namespace zelvik::testing {

CloudService::JsonResult CloudService::issueOfflineGrant(http::Request const&, std::string const& body)
{
    auto const now = std::chrono::floor<std::chrono::seconds>(systemClock().now());
    remotehost::OfflineRuntimeGrant grant { .Version = 1,
        .TenantID = workspace_.tenantId,
        .OwnerUserID = workspace_.userId,
        .InstallID = std::string(TRY(json::decode(body)).textAt("InstallID")),
        .IssuedAt = now,
        .ExpiresAt = now + std::chrono::hours(24) };
    if (grant.InstallID.empty())
        return fail("InstallID is required");
    if (signingKey_.empty())
        signingKey_ = TRY(crypto::newSigningKey());
    grant.Signature = crypto::base64(TRY(crypto::sign(signingKey_, remotehost::OfflineRuntimeGrantPayload(grant))));
    return json::encode(json::Object {
        { "SigningPublicKey", crypto::base64(signingKey_.substr(32)) }, { "Grant", json::Raw(json::encode(grant)) } });
}

// Numbers sessions and segments in the order of their first upload. A repeated page changes nothing.
CloudService::JsonResult CloudService::storeRuntimeSession(http::Request const&, std::string const& body)
{
    auto const page = TRY(json::decode(body));
    auto const* const events = page.find("Events");
    std::string const sessionId(page.textAt("LocalSessionID"));
    std::string const segmentId(page.textAt("LocalSegmentID"));
    if (sessionId.empty() || segmentId.empty() || !events || !events->array())
        return fail("LocalSessionID, LocalSegmentID and Events are required");

    auto& session = syncedSessions_.try_emplace(sessionId, SyncedSession { syncedSessions_.size() + 1 }).first->second;
    auto const segment = syncedSegments_.try_emplace(segmentId, syncedSegments_.size() + 1).first->second;
    for (auto const& event : *events->array()) {
        if (auto const* sequence = event.find("sequence"))
            session.lastSequence = std::max(session.lastSequence, sequence->unsignedInteger().value_or(0));
    }
    return json::encode(json::Object { { "SessionID", session.id }, { "SegmentID", segment },
        { "LastEventSequence", session.lastSequence }, { "LastLocalSequence", session.lastSequence } });
}

// A profile that leaves the choice of the model to the desktop, and lets any of its providers review.
CloudService::JsonResult CloudService::resolveRoleProfile(http::Request const&, std::string const& body)
{
    auto const target = TRY(json::decode(body));
    std::string const role(target.textAt("Role"));
    auto const* const targetId = target.find("TargetID");
    if (role.empty() || !targetId)
        return fail("Role and TargetID are required");
    json::Object profile { { "Role", role }, { "TenantID", workspace_.tenantId },
        { "TaskOwnerUserID", workspace_.userId }, { "ConversationID", *targetId }, { "PermissionPosture", "ask" },
        { "WorkspaceAccess", "read-only" } };
    if (role == "review")
        profile["EffectiveExecutor"] = json::Object { { "Location", "desktop" } };
    for (auto const& [key, value] : workspace_.roleProfiles[role])
        profile[key] = value;
    return json::encode(profile);
}

} // namespace zelvik::testing
