#include "launch/subscription_credential.h"

#include "base/crypto.h"
#include "base/json.h"
#include "device/device_key.h"
#include "testing/temporary_home.h"

#include <gtest/gtest.h>
#include <sodium.h>

namespace zelvik::launch {
namespace {

// Seals a message the way the cloud does.
std::string seal(std::string_view message, Keypair const& to)
{
    auto const publicKey = crypto::decodeBase64(to.PublicBase64()).value();
    std::string box(message.size() + crypto_box_SEALBYTES, '\0');
    auto const bytes = [](auto const& text) { return reinterpret_cast<unsigned char const*>(text.data()); };
    EXPECT_EQ(
        crypto_box_seal(reinterpret_cast<unsigned char*>(box.data()), bytes(message), message.size(), bytes(publicKey)),
        0);
    return crypto::base64(box);
}

class SubscriptionTest : public ::testing::Test {
protected:
    std::string errorOf(std::string_view tool, std::string_view type, std::string_view credential)
    {
        auto const prepared = prepareSubscriptionEnvironment(tool, type, credential, &key_);
        return prepared ? "" : prepared.error().text();
    }

    Keypair key_ = Keypair::Generate().value();
};

TEST_F(SubscriptionTest, WritesTheCredentialFileForEachTool)
{
    constexpr auto credential = R"({"a": 1})";
    struct Case {
        std::string_view tool, type, variable, folder, file;
    };
    for (auto const& [tool, type, variable, folder, file] :
        { Case { "claude", "claude_credentials", "CLAUDE_CONFIG_DIR=", ".claude", ".credentials.json" },
            Case { "codex", "codex_auth_json", "CODEX_HOME=", ".codex", "auth.json" } }) {
        Path outer;
        {
            auto prepared = prepareSubscriptionEnvironment(tool, type, " " + seal(credential, key_) + "\n", &key_);
            ASSERT_TRUE(prepared) << prepared.error().text();
            auto const kept = std::move(*prepared); // the files must survive a move
            ASSERT_EQ(kept.entries().size(), 1u);
            auto const& entry = kept.entries()[0];
            ASSERT_TRUE(entry.starts_with(variable)) << entry;
            Path const config = entry.substr(variable.size());
            EXPECT_EQ(config.filename(), folder);
            EXPECT_EQ(readFile(config / file).value(), credential);
            outer = config.parent_path();
            EXPECT_TRUE(outer.filename().native().starts_with("zelvik-personal-subscription-")) << outer;
            using std::filesystem::perms;
            EXPECT_EQ(std::filesystem::status(outer).permissions(), perms::owner_all);
            EXPECT_EQ(std::filesystem::status(config / file).permissions(), perms::owner_read | perms::owner_write);
        }
        EXPECT_FALSE(std::filesystem::exists(outer)) << "the folder is removed";
    }
}

TEST_F(SubscriptionTest, OpenCodeGetsItsKeyInAVariable)
{
    auto const prepared
        = prepareSubscriptionEnvironment("opencode", "opencode_go_key", seal("sk-\"1\"", key_), &key_).value();
    ASSERT_EQ(prepared.entries().size(), 1u);
    EXPECT_EQ(prepared.entries()[0], R"(OPENCODE_AUTH_CONTENT={"opencode-go":{"key":"sk-\"1\"","type":"api"}})");
}

TEST_F(SubscriptionTest, WithoutACredentialNothingIsPrepared)
{
    for (Keypair const* const key : std::initializer_list<Keypair const*> { nullptr, &key_ })
        EXPECT_TRUE(prepareSubscriptionEnvironment("cursor", "", " \n", key).value().entries().empty());
}

TEST_F(SubscriptionTest, ReportsWhyACredentialIsRejected)
{
    auto const json = seal("{}", key_);
    EXPECT_EQ(prepareSubscriptionEnvironment("codex", "codex_auth_json", json, nullptr).error().text(),
        "this agent cannot open the personal subscription credential");

    auto const sealedToAnotherKey = seal("{}", Keypair::Generate().value());
    EXPECT_EQ(errorOf("cursor", "", sealedToAnotherKey), "could not open the personal subscription credential");
    EXPECT_EQ(errorOf("codex", "codex_auth_json", "no base64"), "could not open the personal subscription credential");
    EXPECT_EQ(errorOf("cursor", "codex_auth_json", json), "unsupported personal subscription CLI");
    EXPECT_EQ(
        errorOf("codex", "claude_credentials", json), "the personal subscription credential does not match codex");
    EXPECT_EQ(
        errorOf("opencode", "codex_auth_json", json), "the personal subscription credential does not match OpenCode");
    EXPECT_EQ(
        errorOf("codex", "codex_auth_json", seal("{} x", key_)), "the personal subscription credential is malformed");
}

} // namespace
} // namespace zelvik::launch
