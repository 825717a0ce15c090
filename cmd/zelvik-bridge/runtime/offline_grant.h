// The cloud's signed permission to run AI work on this desktop. It is cached in a file, so that work can go on while
// the cloud is unreachable.
#pragma once

#include "core/config_file.h"
#include "lib/remotehost/offline_grant.h"

#include <atomic>

namespace zelvik::runtime {

// Both the cloud's response and the content of the cache file.
struct cachedOfflineRuntimeGrant {
    std::string SigningPublicKey; // base64
    remotehost::OfflineRuntimeGrant Grant;

    using Self = cachedOfflineRuntimeGrant;
    static constexpr auto fields
        = json::fields(json::field("SigningPublicKey", &Self::SigningPublicKey), json::field("Grant", &Self::Grant));
};

bool validOfflineRuntimeGrant(std::uint64_t tenantId, std::uint64_t userId, std::string_view installId, Time now,
    cachedOfflineRuntimeGrant const&);

// Thread-safe without a lock: concurrent calls may each fetch a grant, and the file is replaced atomically.
class OfflineGrants {
public:
    // While there is a valid grant in the cache, the cloud has `patience` to answer. Without one, it has six times
    // that.
    OfflineGrants(std::string_view installId, Clock const&, Duration patience = std::chrono::seconds(5));

    // Succeeds when the configured account may run AI work with this permission posture; without a cloud sign-in it
    // always may. The error's text is meant for the user.
    Result<> ensureOfflineRuntimeGrant(Context const&, Config const&, std::string_view posture) const;

private:
    bool isValid(Config const&, cachedOfflineRuntimeGrant const&) const;
    std::optional<remotehost::OfflineRuntimeGrant> loadOfflineRuntimeGrant(Config const&) const; // only a valid one

    std::string const installId_;
    Clock const& clock_;
    Duration const patience_;
    mutable std::atomic<SteadyTime> nextAttempt_ {}; // set when the cloud didn't answer
};

} // namespace zelvik::runtime
