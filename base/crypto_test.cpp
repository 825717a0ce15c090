/*
 * Checks the crypto functions with round trips, with known results and with altered input that
 * must be refused. Random output has no fixed expected value, so those tests look at its length
 * and alphabet and check that two results differ.
 */
#include "base/crypto.h"

#include <gtest/gtest.h>

namespace zelvik::crypto {
namespace {

TEST(Crypto, GeneratesRandomHexAndUuids)
{
    auto const first = randomHex(24);
    ASSERT_TRUE(first);
    EXPECT_EQ(first->size(), 48u);
    EXPECT_EQ(first->find_first_not_of("0123456789abcdef"), std::string::npos);
    EXPECT_NE(*first, *randomHex(24));

    // A version or variant that was left random would still be right now and then, so one UUID
    // proves little.
    for (int i = 0; i < 50; ++i) {
        auto uuid = newUuid().value();
        ASSERT_EQ(uuid.size(), 36u);
        EXPECT_EQ(uuid[14], '4');
        // The top two bits of byte 8 are 10, which leaves 8, 9, a or b as its first digit. It
        // follows 16 digits and 3 hyphens, hence position 19.
        EXPECT_NE(std::string("89ab").find(uuid[19]), std::string::npos) << uuid;
        for (int const hyphen : { 8, 13, 18, 23 })
            EXPECT_EQ(uuid[hyphen], '-') << uuid;
        std::erase(uuid, '-');
        EXPECT_EQ(uuid.size(), 32u);
        EXPECT_EQ(uuid.find_first_not_of("0123456789abcdef"), std::string::npos);
    }
}

TEST(Crypto, ComparesInConstantTime)
{
    EXPECT_TRUE(equalInConstantTime("", ""));
    EXPECT_TRUE(equalInConstantTime("token", "token"));
    EXPECT_FALSE(equalInConstantTime("token", "tokem"));
    EXPECT_FALSE(equalInConstantTime("token", "token "));
    EXPECT_FALSE(equalInConstantTime("token", ""));
}

TEST(Crypto, WipesTheWholeBuffer)
{
    // 64 characters are too many for the string's internal buffer, so they are on the heap and
    // shrinking to 8 leaves the other 56 in memory.
    std::string secret(64, 's');
    char const* const bytes = secret.data();
    {
        ScopedWipe const wiped(secret);
        secret.resize(8);
    }
    EXPECT_TRUE(secret.empty());
    ASSERT_EQ(secret.data(), bytes) << "the string still owns the buffer";
    EXPECT_EQ(std::string_view(bytes, 64).find('s'), std::string_view::npos);
}

TEST(Crypto, ComputesSha256IncrementallyAndInOneCall)
{
    constexpr auto abc = "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad";
    EXPECT_EQ(sha256Hex("abc"), abc);
    EXPECT_EQ(sha256Hex(""), "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855");
    Sha256 digest;
    // The second round gives the same digest only if hex() has started a new one.
    for (int i = 0; i < 2; ++i) {
        digest.add("a");
        digest.add("");
        digest.add("bc");
        EXPECT_EQ(digest.hex(), abc);
    }
}

TEST(Crypto, EncodesBase64)
{
    // The last two cases produce / and +, which the URL alphabet replaces with other characters.
    struct {
        std::string_view bytes;
        char const* text;
    } const cases[] = {
        { "", "" },
        { "f", "Zg==" },
        { "fo", "Zm8=" },
        { "foo", "Zm9v" },
        { { "\0\xfb\xff", 3 }, "APv/" },
        { "\xfb\xef\xbe>", "++++Pg==" },
    };
    for (auto const& [bytes, text] : cases) {
        EXPECT_EQ(base64(bytes), text);
        EXPECT_EQ(decodeBase64(text).value(), bytes);
    }
    // Zh== would give the same byte as Zg==, but its unused low bits are not zero, so strict
    // decoding refuses it.
    for (char const* bad :
        { "Zg", "Zg=", "Zg===", "Zg==Zg==", "Z", " Zg==", "Zg==\n", "Zm9\nv", "----", "Zh==", "====" })
        EXPECT_TRUE(decodeBase64(bad).error().is(Cause::Syntax)) << bad;
}

TEST(Crypto, SignsAndVerifies)
{
    auto const key = newSigningKey().value();
    auto const publicKey = key.substr(32);
    auto signature = sign(key, "message").value();
    EXPECT_TRUE(verify(publicKey, "message", signature));
    EXPECT_FALSE(verify(publicKey, "massage", signature));
    EXPECT_FALSE(verify(newSigningKey()->substr(32), "message", signature));
    EXPECT_FALSE(verify(publicKey, "message", signature.substr(1)));
    EXPECT_FALSE(verify("", "message", signature));
    signature[0] ^= 1;
    EXPECT_FALSE(verify(publicKey, "message", signature));
    EXPECT_FALSE(sign(key.substr(1), "message"));
}

TEST(Crypto, AesGcmOpensOnlyWhatWasSealedWithTheSameKeyAndData)
{
    // The standard's vector for a zero key, a zero nonce and 16 zero bytes.
    std::string const zeroKey(aesKeySize, '\0');
    auto const vector
        = std::string(aesGcmNonceSize, '\0') + decodeBase64("zqdAPU1ga24HTsXTuvOdGNDRyKeZmWvwJluYtdSKuRk=").value();
    EXPECT_EQ(openAesGcm(zeroKey, vector, "").value(), std::string(16, '\0'));

    auto const key = randomBytes(aesKeySize).value();
    for (std::string const plaintext : { "", "a secret" }) {
        auto sealed = sealAesGcm(key, plaintext, "row 1").value();
        EXPECT_NE(sealed, sealAesGcm(key, plaintext, "row 1").value());
        EXPECT_EQ(openAesGcm(key, sealed, "row 1").value(), plaintext);
        EXPECT_FALSE(openAesGcm(key, sealed, "row 2"));
        EXPECT_FALSE(openAesGcm(zeroKey, sealed, "row 1"));
        // Without its first byte the nonce is shifted. The sealed empty text also falls to 27
        // bytes, below the minimum of 28.
        EXPECT_FALSE(openAesGcm(key, sealed.substr(1), "row 1"));
        // This is the first byte after the nonce: ciphertext for the longer text, but part of the
        // tag for the empty one.
        sealed[aesGcmNonceSize] ^= 1;
        EXPECT_FALSE(openAesGcm(key, sealed, "row 1"));
    }
    EXPECT_FALSE(sealAesGcm("short", "text", ""));
}

} // namespace
} // namespace zelvik::crypto
