#include "codeagent/test_codeagent.h"

#include "testing/script.h"

namespace zelvik::codeagent {
namespace {

using ::testing::AllOf;
using ::testing::Contains;
using ::testing::HasSubstr;
using ::testing::Not;

using SetupRoutesTest = TestCodeAgent;

TEST_F(SetupRoutesTest, ListsTheToolsWithTheirState)
{
    tools.add("codex", { .version = "0.144.4", .signedIn = false });
    auto const adapters = json::decode(call("GET", "/setup/adapters").body).value();
    auto const& codex = adapters.find("adapters")->array()->at(1);
    EXPECT_EQ(json::encode(codex),
        R"({"actions":["install","login","export-credential"],"credential_formats":["codex.auth-json.v1"],)"
        R"("health":"authentication-required","id":"codex-cli","installed":true,"label":"Codex CLI","message":)"
            + json::encode(*codex.find("message")) + R"(,"signed_in":false,"verified":true,"version":"0.144.4"})");
    EXPECT_THAT(json::encode(adapters.find("adapters")->array()->at(3)),
        AllOf(HasSubstr(R"("id":"cursor-agent","installed":false)"), HasSubstr(R"("health":"unavailable")")));
}

TEST_F(SetupRoutesTest, InstallsAToolAndShowsTheOutput)
{
    EXPECT_THAT(
        call("POST", "/setup/install-cli", { { "cli", "codex" } }).body, HasSubstr(R"("action":"install-node")"));
    tools.add("npm", { .script = "echo added 1 package; echo 'a warning' >&2" });
    auto const installed
        = call("POST", "/setup/adapter-action", { { "adapter_id", "codex-cli" }, { "action", "install" } });
    EXPECT_THAT(installed.body,
        AllOf(HasSubstr(R"(data: {"line":"added 1 package","phase":"running"})"), HasSubstr("a warning"),
            ::testing::EndsWith("data: {\"phase\":\"done\"}\n\n")));
    EXPECT_THAT(tools.calls("npm"), Contains(AllOf(HasSubstr("install -g --prefix "), HasSubstr("@openai/codex"))));

    tools.add("npm", { .script = "exit 243" });
    EXPECT_THAT(call("POST", "/setup/install-cli", { { "cli", " Claude" } }).body,
        AllOf(HasSubstr(R"({"error":"exit status 243","phase":"error"})"), Not(HasSubstr("done"))));
    EXPECT_EQ(post("/setup/install-cli", { { "cli", "opencode" } }),
        R"(400 {"error":"OpenCode is managed by the desktop installation"})");
}

TEST_F(SetupRoutesTest, ExportsASubscriptionOnlyWithConsentAndASignIn)
{
    tools.add("codex", { .signedIn = false });
    write(tools.home() / ".codex/auth.json", R"({"tokens":1})");
    json::Object request { { "cli", "codex" } };
    EXPECT_THAT(post("/setup/export-subscription", request), HasSubstr("explicit consent is required"));
    request["consent"] = true;
    EXPECT_THAT(post("/setup/export-subscription", request), HasSubstr("finish signing in"));
    tools.add("codex");
    EXPECT_EQ(post("/setup/export-subscription", request),
        R"(200 {"provider":"openai","credentialType":"codex_auth_json","credential":"{\"tokens\":1}"})");
    EXPECT_THAT(post("/setup/export-subscription", { { "cli", "cursor" }, { "consent", true } }),
        HasSubstr("expected claude or codex"));
}

TEST_F(SetupRoutesTest, OnlyThePagesOfTheShellMayUseIt)
{
    for (char const* origin : { "", "https://evil.example" }) {
        http::Request request("POST", "/setup/install-cli", R"({"cli":"codex"})");
        request.headers.set("Origin", origin);
        http::RecordedReply reply;
        routes.serve(request, reply);
        EXPECT_EQ(reply.status(), 403) << origin;
    }
}

TEST_F(SetupRoutesTest, TheToolListNamesModelsAndSignIns)
{
    tools.add("codex",
        { .script
            = R"(echo '{"models":[{"slug":"gpt-x","display_name":"GPT X","visibility":"list",)"
              R"("supported_reasoning_levels":[{"effort":"high"},{"effort":"b a d"}],"input_modalities":["image"],)"
              R"("service_tiers":[{"id":"priority"}]},{"slug":"hidden","display_name":"H","visibility":"hide"}]}')" });
    auto const listed = call("GET", "/code-agent/clis").body;
    EXPECT_THAT(listed,
        AllOf(HasSubstr(R"("claude":false,"codex":true)"), HasSubstr(R"("signedIn":{"claude":false,"codex":true})"),
            HasSubstr(
                R"({"ID":"gpt-x","Label":"GPT X","CLI":"codex","ReasoningEfforts":["high"],"SpeedTiers":["fast"],"Vision":true})"),
            Not(HasSubstr("hidden"))));
    call("GET", "/code-agent/clis");
    EXPECT_EQ(std::ranges::count(tools.calls("codex"), "debug models"), 1) << "the list is kept for five minutes";
}

} // namespace
} // namespace zelvik::codeagent
