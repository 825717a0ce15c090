/*
 * Wraps two libraries: libsodium for random bytes, signatures, base64, comparing and wiping, and
 * OpenSSL for AES-GCM and the digests. Sealing and opening share runAesGcm(), which works on
 * separate parts, while its callers join and split the nonce, ciphertext and tag. Wrong sizes and
 * failed checks come back as a failed Result or as false; a digest that can't be set up throws
 * std::bad_alloc.
 */
#include "base/crypto.h"

#include "base/text.h"

#include <new>
#include <openssl/evp.h>
#include <sodium.h>

namespace zelvik::crypto {

namespace {

bool sodiumReady()
{
    // sodium_init() returns 1 when the library was already initialised, which is a success too.
    // The static makes concurrent first callers wait for a single call.
    static bool const ready = sodium_init() >= 0;
    return ready;
}

unsigned char const* bytesOf(std::string_view text)
{
    return reinterpret_cast<unsigned char const*>(text.data());
}

unsigned char* bytesOf(std::string& text)
{
    return reinterpret_cast<unsigned char*>(text.data());
}

constexpr std::size_t aesGcmTagSize = 16;

// OpenSSL's, because libsodium's AES-GCM needs processor support. Sealing writes the tag; opening checks it.
Result<std::string> runAesGcm(bool sealing, std::string_view key, std::string_view nonce, std::string_view input,
    std::string_view additionalData, std::string& tag)
{
    if (key.size() != aesKeySize)
        return fail("an AES key has {} bytes, not {}", aesKeySize, key.size());
    // OpenSSL takes lengths as int, so a larger size would be narrowed by the cast below.
    if (!std::in_range<int>(input.size()) || !std::in_range<int>(additionalData.size()))
        return fail("the value is too large to encrypt");
    std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> const state(
        openSslReady() ? EVP_CIPHER_CTX_new() : nullptr, EVP_CIPHER_CTX_free);
    // GCM adds no padding, so the output is exactly as long as the input.
    std::string output(input.size(), '\0');
    int size = 0;
    // Empty input is skipped and counts as success. A null target tells OpenSSL that the bytes are
    // additional data, which is authenticated but produces no output.
    auto const add = [&](std::string_view bytes, unsigned char* target) {
        return bytes.empty()
            || EVP_CipherUpdate(state.get(), target, &size, bytesOf(bytes), static_cast<int>(bytes.size()));
    };
    auto const exchangeTag
        = [&](int operation) { return EVP_CIPHER_CTX_ctrl(state.get(), operation, aesGcmTagSize, tag.data()) > 0; };

    // The order is fixed by GCM: additional data goes in before the text. When opening, the
    // expected tag must be set before the final call, which checks it; when sealing, the tag
    // exists only after that call.
    if (state && EVP_CipherInit_ex(state.get(), EVP_aes_256_gcm(), nullptr, bytesOf(key), bytesOf(nonce), sealing)
        && add(additionalData, nullptr) && add(input, bytesOf(output)) && (sealing || exchangeTag(EVP_CTRL_GCM_SET_TAG))
        && EVP_CipherFinal_ex(state.get(), bytesOf(output) + output.size(), &size) > 0
        && (!sealing || exchangeTag(EVP_CTRL_GCM_GET_TAG)))
        return output;
    // When opening fails at the tag, the output already holds decrypted bytes that were never
    // authenticated.
    wipe(output);
    return fail(Error(sealing ? "encryption failed" : "message authentication failed"));
}

} // namespace

bool openSslReady()
{
    static bool const ready = OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr) == 1;
    return ready;
}

Result<std::string> randomBytes(std::size_t count)
{
    if (!sodiumReady())
        return fail("the system's random source is unavailable");
    std::string bytes(count, '\0');
    randombytes_buf(bytes.data(), bytes.size());
    return bytes;
}

Result<std::string> randomHex(std::size_t bytes)
{
    auto random = TRY(randomBytes(bytes));
    ScopedWipe const wiped(random);
    return text::hex(random);
}

Result<std::string> newUuid()
{
    auto bytes = TRY(randomBytes(16));
    // The upper half of the byte becomes 4 and the lower half stays random: 0xab turns into 0x4b.
    bytes[6] = static_cast<char>((bytes[6] & 0x0f) | 0x40); // version 4: random
    bytes[8] = static_cast<char>((bytes[8] & 0x3f) | 0x80); // the RFC 4122 variant
    auto uuid = text::hex(bytes);
    // The positions are those in the finished text. Going upwards keeps them right, because an
    // insertion moves only what follows it: 32 digits become 36 characters.
    for (std::size_t const hyphen : { 8, 13, 18, 23 })
        uuid.insert(hyphen, 1, '-');
    return uuid;
}

bool equalInConstantTime(std::string_view left, std::string_view right)
{
    // The sizes are compared first, since sodium_memcmp() reads the same number of bytes from
    // both.
    return left.size() == right.size() && sodium_memcmp(left.data(), right.data(), left.size()) == 0;
}

// Growing to the capacity does not reallocate, so the zeroes land in the buffer that held the
// secret. clear() comes last because it only resets the size.
void wipe(std::string& secret)
{
    secret.resize(secret.capacity()); // the buffer may hold the rest of an earlier, longer value
    sodium_memzero(secret.data(), secret.size());
    secret.clear();
}

std::string sha1(std::string_view bytes)
{
    std::string digest(20, '\0');
    if (!openSslReady() || !EVP_Digest(bytes.data(), bytes.size(), bytesOf(digest), nullptr, EVP_sha1(), nullptr))
        throw std::bad_alloc();
    return digest;
}

std::string sha256Hex(std::string_view bytes)
{
    Sha256 digest;
    digest.add(bytes);
    return digest.hex();
}

// OpenSSL uses the CPU's SHA instructions and is several times faster than libsodium on model files. It only fails when
// memory runs out.
Sha256::Sha256()
    : state_(openSslReady() ? EVP_MD_CTX_new() : nullptr)
{
    if (!state_ || !EVP_DigestInit_ex(state_.get(), EVP_sha256(), nullptr))
        throw std::bad_alloc();
}

void Sha256::add(std::string_view bytes)
{
    EVP_DigestUpdate(state_.get(), bytes.data(), bytes.size());
}

std::string Sha256::hex()
{
    std::string digest(32, '\0');
    EVP_DigestFinal_ex(state_.get(), bytesOf(digest), nullptr);
    // With a null type the context keeps SHA-256 and starts again, so the next add() begins a new
    // digest.
    EVP_DigestInit_ex(state_.get(), nullptr, nullptr);
    return text::hex(digest);
}

void Sha256::Free::operator()(evp_md_ctx_st* state) const
{
    EVP_MD_CTX_free(state);
}

std::string base64(std::string_view bytes)
{
    constexpr auto variant = sodium_base64_VARIANT_ORIGINAL;
    // The length includes a NUL: one byte needs 5 characters here, of which 4 remain.
    std::string text(sodium_base64_encoded_len(bytes.size(), variant), '\0');
    sodium_bin2base64(text.data(), text.size(), bytesOf(bytes), bytes.size(), variant);
    text.pop_back(); // the terminating NUL
    return text;
}

Result<std::string> decodeBase64(std::string_view text)
{
    // Four characters give three bytes, and the 2 covers an incomplete group: 7 characters reserve
    // 1 * 3 + 2 = 5 bytes.
    std::string bytes(text.size() / 4 * 3 + 2, '\0');
    std::size_t size = 0;
    if (sodium_base642bin(bytesOf(bytes), bytes.size(), text.data(), text.size(), nullptr, &size, nullptr,
            sodium_base64_VARIANT_ORIGINAL)
        != 0)
        return fail(Error("not valid base64", Cause::Syntax));
    bytes.resize(size);
    return bytes;
}

Result<std::string> sealAesGcm(std::string_view key, std::string_view plaintext, std::string_view additionalData)
{
    // A nonce must not repeat under the same key, or GCM loses its protection, so each call draws
    // a new one.
    auto const nonce = TRY(randomBytes(aesGcmNonceSize));
    std::string tag(aesGcmTagSize, '\0');
    auto const ciphertext = TRY(runAesGcm(true, key, nonce, plaintext, additionalData, tag));
    return nonce + ciphertext + tag;
}

Result<std::string> openAesGcm(std::string_view key, std::string_view sealed, std::string_view additionalData)
{
    // The minimum is 12 + 16 = 28 bytes, which is a sealed empty text. With less, the subtraction
    // below would wrap around.
    if (sealed.size() < aesGcmNonceSize + aesGcmTagSize)
        return fail("the sealed value is too short");
    auto const ciphertext = sealed.substr(aesGcmNonceSize, sealed.size() - aesGcmNonceSize - aesGcmTagSize);
    std::string tag(sealed.substr(sealed.size() - aesGcmTagSize));
    return runAesGcm(false, key, sealed.substr(0, aesGcmNonceSize), ciphertext, additionalData, tag);
}

Result<std::string> newSigningKey()
{
    if (!sodiumReady())
        return fail("the system's random source is unavailable");
    // libsodium repeats the public key at the end of the private one, so the separate copy can be
    // dropped.
    std::string privateKey(crypto_sign_SECRETKEYBYTES, '\0');
    unsigned char publicKey[crypto_sign_PUBLICKEYBYTES];
    crypto_sign_keypair(publicKey, bytesOf(privateKey));
    return privateKey;
}

Result<std::string> sign(std::string_view privateKey, std::string_view message)
{
    if (privateKey.size() != crypto_sign_SECRETKEYBYTES)
        return fail("a signing key has {} bytes, not {}", crypto_sign_SECRETKEYBYTES, privateKey.size());
    std::string signature(crypto_sign_BYTES, '\0');
    crypto_sign_detached(bytesOf(signature), nullptr, bytesOf(message), message.size(), bytesOf(privateKey));
    return signature;
}

bool verify(std::string_view publicKey, std::string_view message, std::string_view signature)
{
    // The library reads fixed sizes through these pointers, so the lengths are checked before the
    // call.
    return publicKey.size() == crypto_sign_PUBLICKEYBYTES && signature.size() == crypto_sign_BYTES
        && crypto_sign_verify_detached(bytesOf(signature), bytesOf(message), message.size(), bytesOf(publicKey)) == 0;
}

} // namespace zelvik::crypto
