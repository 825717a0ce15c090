#include "lib/remotehost/offline_grant.h"

#include "base/crypto.h"
#include "base/text.h"

namespace zelvik::remotehost {

std::string OfflineRuntimeGrantPayload(OfflineRuntimeGrant const& grant)
{
    auto const unixSeconds
        = [](Time time) { return std::chrono::floor<std::chrono::seconds>(time).time_since_epoch().count(); };
    return fmt::format("zelvik-ai-runtime-offline-grant:v1:{}:{}:{}:{}:{}:{}", grant.TenantID, grant.OwnerUserID,
        grant.InstallID, unixSeconds(grant.IssuedAt), unixSeconds(grant.ExpiresAt), grant.AllowOutward);
}

bool VerifyOfflineRuntimeGrant(std::string_view publicKey, OfflineRuntimeGrant const& grant)
{
    auto const key = crypto::decodeBase64(text::trim(publicKey));
    auto const signature = crypto::decodeBase64(text::trim(grant.Signature));
    return key && signature && crypto::verify(*key, OfflineRuntimeGrantPayload(grant), *signature);
}

} // namespace zelvik::remotehost
