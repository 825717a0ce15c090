#include "lib/sealedbox/sealedbox.h"

#include "base/crypto.h"

#include <algorithm>
#include <sodium.h>

namespace zelvik {

namespace {

std::string_view textOf(std::array<unsigned char, 32> const& key)
{
    return { reinterpret_cast<char const*>(key.data()), key.size() };
}

}

Result<Keypair> Keypair::Generate()
{
    auto bytes = TRY(within("sealedbox: generate keypair", crypto::randomBytes(crypto_box_SECRETKEYBYTES)));
    crypto::ScopedWipe const wiped(bytes);
    return FromPrivate(bytes);
}

Result<Keypair> Keypair::FromPrivate(std::string_view bytes)
{
    Keypair pair;
    if (bytes.size() != pair.private_.size())
        return fail("sealedbox: private key must be {} bytes, got {}", pair.private_.size(), bytes.size());
    std::ranges::copy(bytes, pair.private_.begin());
    if (crypto_scalarmult_base(pair.public_.data(), pair.private_.data()) != 0)
        return fail("sealedbox: derive public key: the private key has none");
    return pair;
}

Keypair::~Keypair()
{
    sodium_memzero(private_.data(), private_.size());
}

Result<std::string> Keypair::Open(std::string_view sealed) const
{
    auto const box = TRY(within("sealedbox: decode sealed value", crypto::decodeBase64(sealed)));
    auto const* const bytes = reinterpret_cast<unsigned char const*>(box.data());

    std::string opened(box.size() - std::min(box.size(), std::size_t(crypto_box_SEALBYTES)), '\0');
    if (crypto_box_seal_open(
            reinterpret_cast<unsigned char*>(opened.data()), bytes, box.size(), public_.data(), private_.data())
        != 0)
        return fail("sealedbox: open failed (wrong key or corrupt ciphertext)");
    return opened;
}

std::string Keypair::PublicBase64() const
{
    return crypto::base64(textOf(public_));
}

std::string Keypair::PrivateBytes() const
{
    return std::string(textOf(private_));
}

} // namespace zelvik
