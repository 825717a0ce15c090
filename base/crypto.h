// Random bytes, digests, signatures and encodings. Temporary copies of secrets are wiped.
#pragma once

#include "base/result.h"

#include <memory>
#include <string>
#include <string_view>

struct evp_md_ctx_st;

namespace zelvik::crypto {

// Call this before another library initialises OpenSSL. By default OpenSSL cleans up at exit(), while other threads may
// still use it.
bool openSslReady();

Result<std::string> randomBytes(std::size_t count);
Result<std::string> randomHex(std::size_t bytes); // two lowercase characters per byte
Result<std::string> newUuid();                    // version 4, lowercase, with hyphens

// The time does not depend on where the strings differ. Different lengths return false immediately.
bool equalInConstantTime(std::string_view, std::string_view);

// Zeroes the bytes in a way that the compiler cannot optimise away.
void wipe(std::string&);

// Wipes a string when the scope ends.
class ScopedWipe {
public:
    explicit ScopedWipe(std::string& secret)
        : secret_(secret)
    {
    }
    ScopedWipe(ScopedWipe const&) = delete;
    ~ScopedWipe() { wipe(secret_); }

private:
    std::string& secret_;
};

std::string sha1(std::string_view bytes); // raw bytes; insecure, only for protocols that require it
std::string sha256Hex(std::string_view bytes);

// An incremental digest.
class Sha256 {
public:
    Sha256();
    void add(std::string_view bytes);
    std::string hex(); // of the bytes added since the last call

private:
    struct Free {
        void operator()(evp_md_ctx_st*) const;
    };
    std::unique_ptr<evp_md_ctx_st, Free> state_;
};

std::string base64(std::string_view bytes);         // standard alphabet, with padding
Result<std::string> decodeBase64(std::string_view); // strict: no blanks, padding required

// AES-256-GCM. A sealed value is a random nonce, the ciphertext and the tag. It opens only with the same key and
// additional data.
inline constexpr std::size_t aesKeySize = 32;
inline constexpr std::size_t aesGcmNonceSize = 12;
Result<std::string> sealAesGcm(std::string_view key, std::string_view plaintext, std::string_view additionalData);
Result<std::string> openAesGcm(std::string_view key, std::string_view sealed, std::string_view additionalData);

// Ed25519. A private key is 64 bytes, whose last 32 are the public key.
Result<std::string> newSigningKey();
Result<std::string> sign(std::string_view privateKey, std::string_view message);
bool verify(std::string_view publicKey, std::string_view message, std::string_view signature);

} // namespace zelvik::crypto
