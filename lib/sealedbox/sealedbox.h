// Sealed boxes: anybody can seal a text to a public key, and only the owner of the private half can open it.
#pragma once

#include "base/result.h"

#include <array>
#include <string>
#include <string_view>

namespace zelvik {

// An X25519 key pair. Its private half is wiped when it goes.
class Keypair {
public:
    static Result<Keypair> Generate();
    static Result<Keypair> FromPrivate(std::string_view bytes); // exactly 32

    Keypair(Keypair const&) = default;
    Keypair& operator=(Keypair const&) = default;
    ~Keypair();

    // Takes standard base64 of a libsodium sealed box, without blanks around it. The caller wipes what it gets.
    Result<std::string> Open(std::string_view sealed) const;

    std::string PublicBase64() const;
    std::string PrivateBytes() const; // for the key file; the caller wipes them

private:
    Keypair() = default;

    std::array<unsigned char, 32> public_ {};
    std::array<unsigned char, 32> private_ {};
};

} // namespace zelvik
