// Randomness, digests, signatures and encodings. Whatever is made here to stay secret is wiped when it goes.
#pragma once

#include "base/result.h"

#include <memory>
#include <string>
#include <string_view>

struct evp_md_ctx_st;

namespace zelvik::crypto {

// To be asked before another library starts OpenSSL. Left to itself, it takes itself apart at exit(), under the threads
// that are just ending.
bool openSslReady();

Result<std::string> randomBytes(std::size_t count);
Result<std::string> randomHex(std::size_t bytes); // two lowercase characters a byte
Result<std::string> newUuid();                    // version 4, lowercase, with hyphens

// Takes the same time wherever two texts of one length differ; unequal at once when their lengths do.
bool equalInConstantTime(std::string_view, std::string_view);

// Overwrites the bytes, also where a compiler would see no use in it.
void wipe(std::string&);

// Wipes a text when the scope ends, on every way out.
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

std::string sha1(std::string_view bytes); // as bytes; only for protocols that ask for it, it protects nothing
std::string sha256Hex(std::string_view bytes);

// A digest over bytes that come in pieces.
class Sha256 {
public:
    Sha256();
    void add(std::string_view bytes);
    std::string hex(); // of what came since the last call

private:
    struct Free {
        void operator()(evp_md_ctx_st*) const;
    };
    std::unique_ptr<evp_md_ctx_st, Free> state_;
};

std::string base64(std::string_view bytes);         // standard alphabet, with padding
Result<std::string> decodeBase64(std::string_view); // strict: no blanks, padding required
std::string base64Url(std::string_view bytes);      // URL alphabet, without padding

// Ed25519. A private key is 64 bytes, whose last 32 are the public key.
Result<std::string> newSigningKey();
Result<std::string> sign(std::string_view privateKey, std::string_view message);
bool verify(std::string_view publicKey, std::string_view message, std::string_view signature);

} // namespace zelvik::crypto
