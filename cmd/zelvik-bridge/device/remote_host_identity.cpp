#include "device/remote_host_identity.h"

#include "base/crypto.h"
#include "core/shared_file.h"

namespace zelvik::device {

static constexpr std::size_t publicKeySize = 32;
static constexpr std::size_t privateKeySize = 32 + publicKeySize; // the public key is its second half

Result<RemoteHostIdentity> LoadOrCreateRemoteHostIdentity(Path const& localDataFolder)
{
    auto const path = localDataFolder / "remote_host.key";
    if (isMissing(path)) {
        auto created = TRY(crypto::newSigningKey());
        crypto::ScopedWipe const wipe(created);
        TRY(createIfMissing(path, created));
    }

    auto privateKey = TRY(within("read remote host identity", readFile(path)));
    if (privateKey.size() != privateKeySize)
        return fail("invalid remote host identity length: {}", privateKey.size());
    return RemoteHostIdentity(std::move(privateKey));
}

RemoteHostIdentity::RemoteHostIdentity(std::string privateKey)
    : privateKey_(std::move(privateKey))
{
}

RemoteHostIdentity::~RemoteHostIdentity()
{
    crypto::wipe(privateKey_);
}

std::string RemoteHostIdentity::PublicBase64() const
{
    return crypto::base64(std::string_view(privateKey_).substr(privateKeySize - publicKeySize));
}

Result<std::string> RemoteHostIdentity::sign(std::string_view message) const
{
    return crypto::sign(privateKey_, message);
}

} // namespace zelvik::device
