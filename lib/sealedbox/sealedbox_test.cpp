#include "lib/sealedbox/test_seal.h"

#include <gtest/gtest.h>

namespace zelvik {
namespace {

using testing::sealFor;

TEST(Keypair, OpensWhatWasSealedForIt)
{
    auto const pair = Keypair::Generate().value();
    std::string_view const secret("{\"token\":\"\0\xff\"}", 14);
    EXPECT_EQ(pair.Open(sealFor(pair, secret)).value(), secret);
    EXPECT_EQ(pair.Open(sealFor(pair, "")).value(), "");
    EXPECT_NE(sealFor(pair, secret), sealFor(pair, secret)) << "each box uses a new ephemeral key";

    auto const again = Keypair::FromPrivate(pair.PrivateBytes()).value();
    EXPECT_EQ(again.PublicBase64(), pair.PublicBase64());
    EXPECT_EQ(again.Open(sealFor(pair, secret)).value(), secret);
    EXPECT_NE(Keypair::Generate()->PrivateBytes(), pair.PrivateBytes());
}

TEST(Keypair, DerivesTheSamePublicKeyAsOpenSsl)
{
    // As the openssl command prints it.
    EXPECT_EQ(
        Keypair::FromPrivate(std::string(32, 'k'))->PublicBase64(), "hGL7PweY+f4sOfOCO7Qc0+/+cLtcgXNb5GoUMTXFhFQ=");
}

TEST(Keypair, ReportsWhyOpeningFailed)
{
    auto const pair = Keypair::Generate().value();
    auto const sealed = sealFor(pair, "secret");
    constexpr auto refused = "sealedbox: open failed (wrong key or corrupt ciphertext)";

    EXPECT_EQ(Keypair::Generate()->Open(sealed).error().text(), refused);
    EXPECT_EQ(pair.Open(crypto::base64("short")).error().text(), refused);
    EXPECT_EQ(pair.Open("").error().text(), refused);
    auto damaged = crypto::decodeBase64(sealed).value();
    damaged.back() ^= 1;
    EXPECT_EQ(pair.Open(crypto::base64(damaged)).error().text(), refused);
    EXPECT_TRUE(pair.Open(sealed + "\n").error().text().starts_with("sealedbox: decode sealed value: "));

    for (int const size : { 0, 31, 33 })
        EXPECT_EQ(Keypair::FromPrivate(std::string(size, 'k')).error().text(),
            fmt::format("sealedbox: private key must be 32 bytes, got {}", size));
}

} // namespace
} // namespace zelvik
