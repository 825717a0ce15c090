#include "launch/sign_in.h"

#include "testing/fake_tools.h"
#include "testing/recorded_log.h"

#include <gtest/gtest.h>

namespace zelvik::launch {
namespace {

TEST(SignIn, IsFoundByStatusCommandOrCredential)
{
    Context const forever = Context::background();
    testing::FakeTools tools;
    testing::RecordedLog log;
    ToolLauncher launcher(log, Environment(tools.environment()));
    auto const isSignedIn = [&](std::string_view cli) { return cliSignedIn(forever, launcher, cli); };
    EXPECT_FALSE(isSignedIn("codex") || isSignedIn("gemini") || isSignedIn("claude"));
    tools.add("codex");
    tools.add("cursor-agent");
    tools.add("claude");
    EXPECT_TRUE(isSignedIn(" Codex "));
    EXPECT_TRUE(isSignedIn("cursor"));
    EXPECT_FALSE(isSignedIn("claude"));

    tools.add("codex", { .signedIn = false });
    auto const credential = [&](char const* path, char const* text) {
        auto const file = tools.home() / path;
        ASSERT_TRUE(makeFolder(file.parent_path(), Access::Private));
        ASSERT_TRUE(replaceFile(file, text, Access::Private));
    };
    credential(".codex/auth.json", "");
    EXPECT_FALSE(isSignedIn("codex"));
    credential(".codex/auth.json", "{}");
    EXPECT_TRUE(isSignedIn("codex"));
    credential(".claude/.credentials.json", R"({"claudeAiOauth":{"accessToken":" "}})");
    EXPECT_FALSE(isSignedIn("claude"));
    credential(".claude/.credentials.json", R"({"claudeAiOauth":{"accessToken":"t "}})");
    EXPECT_TRUE(isSignedIn("claude"));
    EXPECT_EQ(readClaudeOAuthToken(Environment({ "CLAUDE_CODE_OAUTH_TOKEN=x" })), "x");

    tools.add("wsl.exe", { .script = R"(for line; do :; done; exec /bin/sh -c "$line")" });
    launcher.setDevEnvOverride({ .Target = "wsl" });
    EXPECT_TRUE(isSignedIn("codex") && isSignedIn("claude"));
    ASSERT_TRUE(removeAll(tools.home() / ".codex"));
    EXPECT_FALSE(isSignedIn("codex"));
}

TEST(SignInCommand, IsQuotedForEitherShell)
{
    cliLaunchMode const shim { .found = true, .hostPath = R"(C:\it's ‘x’\codex.cmd)" };
    EXPECT_EQ(powershellLoginCommand(shim, "codex"), R"(& 'C:\it''s ‘‘x’’\codex.cmd' 'login')");
    EXPECT_EQ(powershellLoginCommand({}, "claude"), "& 'claude'");
    EXPECT_TRUE(posixLoginCommand({ .found = true, .viaWSL = true, .hostPath = "x" }, "opencode")
                    .starts_with("'opencode' 'auth' 'login'; status=$?; "));
}

} // namespace
} // namespace zelvik::launch
