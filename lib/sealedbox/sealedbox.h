// Sealed boxes: anybody can encrypt a message to a public key, and only the holder of the private key can open it.
#pragma once

#include "base/result.h"

#include <array>
#include <string>
#include <string_view>

namespace zelvik {

// An X25519 key pair. The destructor wipes the private key.
class Keypair {
public:
    static Result<Keypair> Generate();
    static Result<Keypair> FromPrivate(std::string_view bytes); // exactly 32

    Keypair(Keypair const&) = default;
    Keypair& operator=(Keypair const&) = default;
    ~Keypair();

    // Takes a libsodium sealed box in standard base64, without surrounding white space. The caller wipes the result.
    Result<std::string> Open(std::string_view sealed) const;

    std::string PublicBase64() const;
    std::string PrivateBytes() const; // for the key file; the caller wipes them

private:
    Keypair() = default;

    std::array<unsigned char, 32> public_ {};
    std::array<unsigned char, 32> private_ {};
};

} // namespace zelvik
