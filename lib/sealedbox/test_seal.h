// Seals a credential for a device, as the cloud does it.
#pragma once

#include "base/crypto.h"
#include "lib/sealedbox/sealedbox.h"

#include <sodium.h>

namespace zelvik::testing {

inline std::string sealFor(Keypair const& receiver, std::string_view message)
{
    auto const key = crypto::decodeBase64(receiver.PublicBase64()).value();
    std::string box(message.size() + crypto_box_SEALBYTES, '\0');
    auto const bytes = [](auto const& text) { return reinterpret_cast<unsigned char const*>(text.data()); };
    (void)crypto_box_seal(reinterpret_cast<unsigned char*>(box.data()), bytes(message), message.size(), bytes(key));
    return crypto::base64(box);
}

} // namespace zelvik::testing
