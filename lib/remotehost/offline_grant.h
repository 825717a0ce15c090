// The cloud's signed statement that a user may run AI work on one desktop for a limited time.
#pragma once

#include "base/json.h"

namespace zelvik::remotehost {

struct OfflineRuntimeGrant {
    std::int64_t Version = 0;
    std::uint64_t TenantID = 0;
    std::uint64_t OwnerUserID = 0;
    std::string InstallID;
    Time IssuedAt;
    Time ExpiresAt;
    bool AllowOutward = false; // also covers the posture "auto-outward" while the cloud is unreachable
    std::string Signature;     // Ed25519 over the payload, in base64

    using Self = OfflineRuntimeGrant;
    static constexpr auto fields
        = json::fields(json::field("Version", &Self::Version), json::field("TenantID", &Self::TenantID),
            json::field("OwnerUserID", &Self::OwnerUserID), json::field("InstallID", &Self::InstallID),
            json::field("IssuedAt", &Self::IssuedAt), json::field("ExpiresAt", &Self::ExpiresAt),
            json::field("AllowOutward", &Self::AllowOutward), json::field("Signature", &Self::Signature));
};

// The text that is signed.
std::string OfflineRuntimeGrantPayload(OfflineRuntimeGrant const&);

// Checks the signature only. The key is in base64.
bool VerifyOfflineRuntimeGrant(std::string_view publicKey, OfflineRuntimeGrant const&);

} // namespace zelvik::remotehost
