#include "lib/remotehost/offline_grant.h"

#include "base/crypto.h"

#include <gtest/gtest.h>

namespace zelvik::remotehost {
namespace {

TEST(OfflineRuntimeGrant, IsSignedInItsCanonicalForm)
{
    auto grant = json::decode<OfflineRuntimeGrant>(R"({"Version": 1, "TenantID": 7, "OwnerUserID": 9,
        "InstallID": "desk", "IssuedAt": "2026-01-01T01:00:00.9+01:00", "ExpiresAt": "2026-01-02T00:00:00Z"})")
                     .value();
    auto const key = crypto::newSigningKey().value();
    auto const publicKey = crypto::base64(key.substr(32));
    auto const signature = crypto::sign(key, "zelvik-ai-runtime-offline-grant:v1:7:9:desk:1767225600:1767312000:false");
    grant.Signature = crypto::base64(signature.value()) + "\n";

    EXPECT_TRUE(VerifyOfflineRuntimeGrant(" " + publicKey, grant));
    EXPECT_FALSE(VerifyOfflineRuntimeGrant(crypto::base64(key.substr(33)), grant));
    EXPECT_FALSE(VerifyOfflineRuntimeGrant("not base64", grant));
    grant.AllowOutward = true;
    EXPECT_FALSE(VerifyOfflineRuntimeGrant(publicKey, grant));
}

} // namespace
} // namespace zelvik::remotehost
