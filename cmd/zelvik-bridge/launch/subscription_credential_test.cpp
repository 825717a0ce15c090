#include "launch/subscription_credential.h"

#include "base/json.h"
#include "device/device_key.h"
#include "lib/sealedbox/test_seal.h"
#include "testing/temporary_home.h"

#include <gtest/gtest.h>

namespace zelvik::launch {
namespace {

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
            auto prepared
                = prepareSubscriptionEnvironment(tool, type, " " + testing::sealFor(key_, credential) + "\n", &key_);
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
        = prepareSubscriptionEnvironment("opencode", "opencode_go_key", testing::sealFor(key_, "sk-\"1\""), &key_)
              .value();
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
    auto const json = testing::sealFor(key_, "{}");
    EXPECT_EQ(prepareSubscriptionEnvironment("codex", "codex_auth_json", json, nullptr).error().text(),
        "this agent cannot open the personal subscription credential");

    auto const sealedToAnotherKey = testing::sealFor(Keypair::Generate().value(), "{}");
    EXPECT_EQ(errorOf("cursor", "", sealedToAnotherKey), "could not open the personal subscription credential");
    EXPECT_EQ(errorOf("codex", "codex_auth_json", "no base64"), "could not open the personal subscription credential");
    EXPECT_EQ(errorOf("cursor", "codex_auth_json", json), "unsupported personal subscription CLI");
    EXPECT_EQ(
        errorOf("codex", "claude_credentials", json), "the personal subscription credential does not match codex");
    EXPECT_EQ(
        errorOf("opencode", "codex_auth_json", json), "the personal subscription credential does not match OpenCode");
    EXPECT_EQ(errorOf("codex", "codex_auth_json", testing::sealFor(key_, "{} x")),
        "the personal subscription credential is malformed");
}

} // namespace
} // namespace zelvik::launch
