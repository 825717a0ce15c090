// The key with which this desktop signs what it tells the cloud as a remote host.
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

// remote_host.key in the local data folder: the 64 bytes as they are. An unusable file is never replaced.
Result<RemoteHostIdentity> LoadOrCreateRemoteHostIdentity(Path const& localDataFolder);

} // namespace zelvik::device
