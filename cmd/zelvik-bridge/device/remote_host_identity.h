// The key that signs this desktop's messages to the cloud when it acts as a remote host.
#pragma once

#include "platform/files.h"

#include <string>
#include <string_view>

namespace zelvik::device {

class RemoteHostIdentity {
public:
    RemoteHostIdentity(RemoteHostIdentity&&) = default;
    ~RemoteHostIdentity();

    std::string PublicBase64() const;
    Result<std::string> sign(std::string_view message) const; // Ed25519, 64 bytes

private:
    friend Result<RemoteHostIdentity> LoadOrCreateRemoteHostIdentity(Path const&);
    explicit RemoteHostIdentity(std::string privateKey);

    std::string privateKey_;
};

// remote_host.key in the local data folder holds the raw 64-byte key. An invalid file is never replaced.
Result<RemoteHostIdentity> LoadOrCreateRemoteHostIdentity(Path const& localDataFolder);

} // namespace zelvik::device
