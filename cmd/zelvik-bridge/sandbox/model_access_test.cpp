/*
 * Checks what a container is given to reach its model, and the command lines built from it. The
 * tests prepare access for a made-up run, then compare the environment and send requests straight
 * to the returned handler. They show that the container holds a grant in place of the real key,
 * that a renewed sign-in reaches a grant already issued, and that a local model answers under the
 * path written into the settings.
 */
#include "sandbox/model_access.h"

#include "sandbox/test_sandbox.h"
#include "testing/fake_model.h"

namespace zelvik::sandbox {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::StartsWith;

struct ModelAccessTest : SandboxTest {
    Result<ModelAccess> access(std::shared_ptr<runs::codeAgentRun> const& run)
    {
        // Prepares the access anew on each call, so a test can change the run in between and
        // compare the results.
        return sandboxModelEnv(forever, *run, { config, environment, gateway, localModels });
    }

    // "<status> <body>"
    static std::string ask(ModelAccess const& access, std::string const& path, std::string const& token = "")
    {
        // The request goes directly to the handler, so no connection to the port is made.
        http::Request request("POST", path, "{}");
        request.headers.set("Authorization", "Bearer " + token);
        request.headers.set("Content-Length", "2");
        http::RecordedReply reply;
        access.server(request, reply);
        return fmt::format("{} {}", reply.status(), text::trim(reply.body));
    }
};

TEST_F(ModelAccessTest, TheContainerReachesOnlyTheGateway)
{
    // The real key must be in the environment for the run to be accepted, yet Env below has to
    // show a token starting with zvg_ in its place.
    variables.emplace_back("OPENAI_API_KEY=the-real-key");
    launch::Environment const withKey(variables);
    auto const access = sandboxModelEnv(forever, *makeRun("codex"), { config, withKey, gateway, localModels }).value();
    EXPECT_EQ(access.port, 4747);
    EXPECT_THAT(access.Env,
        ElementsAre(StartsWith("OPENAI_API_KEY=zvg_"),
            "OPENAI_BASE_URL=http://host.zelvik.internal:4747/internal/model-gateway/openai/v1"));
    EXPECT_EQ(
        text::join(sandboxInvocation({ "codex", access.modelSlug, "Go", "", "Go" }, access.toolOptions).arguments, " "),
        "codex --dangerously-bypass-approvals-and-sandbox exec -c model_provider=gateway "
        R"(-c model_providers.gateway.name="Zelvik" -c model_providers.gateway.base_url=)"
        R"("http://host.zelvik.internal:4747/internal/model-gateway/openai/v1" )"
        R"(-c model_providers.gateway.env_key="OPENAI_API_KEY" -c model_providers.gateway.wire_api="responses" )"
        "--skip-git-repo-check -- Go");
    // Takes the grant out of the variable, to show that even a valid one opens no other route: the
    // handler answers 404 for these paths.
    auto const token = access.Env[0].substr(std::string_view("OPENAI_API_KEY=").size());
    for (auto const* const path : { "/health", "/auth", "/internal/shutdown", "/internal/permission-request" })
        EXPECT_THAT(ask(access, path, token), StartsWith("404 "));
    // A forged token is turned away with 401. The valid one gets past that check, so its request
    // ends with 502 instead, the status for a failure on the way to the model.
    EXPECT_THAT(ask(access, "/internal/model-gateway/openai/v1/responses", "zvg_forged"), StartsWith("401 "));
    EXPECT_THAT(ask(access, "/internal/model-gateway/openai/v1/responses", token), StartsWith("502 "));
}

TEST_F(ModelAccessTest, ClaudeCodesSignInIsLentAsLongAsClaudeCodeRenewsIt)
{
    // Replaces the credentials file, as a new sign-in or a renewal by Claude Code would.
    // ASSERT_TRUE needs a function that returns void, and on failure it leaves just this lambda.
    auto const signIn = [&](std::string_view token, std::int64_t expiresAt) {
        auto const file = engine.home() / ".claude/.credentials.json";
        ASSERT_TRUE(makeFolder(file.parent_path(), Access::Private));
        json::Object const credential { { "accessToken", token }, { "expiresAt", expiresAt } };
        write(file, json::encode(json::Value(json::Object { { "claudeAiOauth", credential } })));
    };
    constexpr std::int64_t past = 1'000'000'000'000;
    constexpr std::int64_t future = 32'000'000'000'000;
    launch::Environment const signedIn(engine.environment());
    ModelServices const models { config, signedIn, gateway, localModels };
    Sandbox fromFile { { .models = models, .answers = generations.answers, .runs = runs, .log = log } };
    api::RouteTable routes;
    fromFile.registerRoutes(routes);
    // Drops what comes before the credential check, so that the status of an earlier check can't
    // match. If the check is missing, find returns npos and substr throws, which fails the test.
    auto const preflight = [&] {
        http::Request request("POST", "/code-agent/sandbox/preflight", R"({"Cli":"claude"})");
        http::RecordedReply reply;
        routes.serve(request, reply);
        return reply.body.substr(reply.body.find(R"({"id":"cred")"));
    };

    signIn("old", past);
    EXPECT_THAT(testing::errorText(sandboxModelEnv(forever, *makeRun(), models)),
        HasSubstr("sign-in on this machine has expired - Send Claude Code any message"));
    EXPECT_THAT(
        preflight(), AllOf(HasSubstr(R"("status":"fail")"), HasSubstr(R"("fixIt":"Send Claude Code any message)")));

    signIn("new", future);
    EXPECT_THAT(preflight(), HasSubstr(R"("status":"pass")"));
    auto const access = sandboxModelEnv(forever, *makeRun(), models).value();
    auto const token = access.Env.at(0).substr(std::string_view("CLAUDE_CODE_OAUTH_TOKEN=").size());
    EXPECT_EQ(gateway.redeem(token, "anthropic"), "new");
    // The grant is the same as before, but the gateway now finds the new token, because claude()
    // gave it a function that reads the sign-in again.
    signIn("renewed", future);
    EXPECT_EQ(gateway.redeem(token, "anthropic"), "renewed");
}

TEST_F(ModelAccessTest, ATaskNamesNoFileThatClaudeCodeAdds)
{
    agentcli::ToolTask task {
        .cli = "claude", .text = "See @a. Read @notes and @~/key", .typed = "Read @notes and @~/key"
    };
    // U+2060 is an invisible word joiner. It is put after the @ of @a, which the user did not
    // type, and of @~/key, which is typed but starts at the home folder; the typed @notes stays as
    // it is.
    EXPECT_THAT(sandboxInvocation(task).arguments,
        ElementsAre("claude", "-p", "See @\u2060a. Read @notes and @\u2060~/key", "--dangerously-skip-permissions"));
    task.rules.deny = { "Read(./key)" };
    EXPECT_THAT(sandboxInvocation(task).arguments,
        ::testing::IsSupersetOf({ "--settings", R"-({"permissions":{"deny":["Read(./key)"]}})-" }));
}

TEST_F(ModelAccessTest, OpenCodeGetsItsSettingsWithoutChangingTheProjects)
{
    auto const run = makeRun("opencode", { .engineProvider = "openrouter", .reasoningEffort = "high" });
    run->change([&](auto& record) { record.WorktreeDir = source; });
    EXPECT_THAT(testing::errorText(access(run)), StartsWith("no OpenRouter key was delivered for the sandbox run"));

    // The key arrives after the run was made, so the same run fails before this line and succeeds
    // after it.
    run->credentials.installCredentialState({}, { .APIKey = "the-real-key" }, {});
    auto const found = access(run).value();
    EXPECT_EQ(found.modelSlug, "openrouter/small");
    EXPECT_THAT(found.Env,
        ElementsAre(AllOf(StartsWith("OPENCODE_CONFIG_CONTENT={"),
                        HasSubstr("http://host.zelvik.internal:4747/internal/model-gateway/openrouter/api/v1"),
                        HasSubstr(R"("bash":"allow")"), HasSubstr(R"("share":"disabled")"),
                        ::testing::Not(HasSubstr("\"ask\""))),
            StartsWith("OPENROUTER_API_KEY=zvg_")));
    EXPECT_EQ(git(source, { "status", "--porcelain", "--ignored" }), "") << "nothing is left in the project's folder";

    // The OpenRouter key is still installed, so the provider's name alone causes the refusal.
    run->changeParameters([](auto& parameters) { parameters.engineProvider = "opencode-go"; });
    EXPECT_FALSE(access(run)) << "the key of another provider";
}

TEST_F(ModelAccessTest, ALocalModelIsReachedThroughTheContainersOwnPort)
{
    testing::EnvironmentVariable const engines("LLAMA_DIR", testing::fakeEnginesFolder().native());
    testing::FakeModel const model(
        home / "data/models/small.gguf", { .responses = { { .steps = { { .content = "Hello" } } } } });
    auto const run = makeRun("opencode", { .engineProvider = "local" });
    run->change([&](auto& record) { record.WorktreeDir = source; });
    auto access = this->access(run).value();
    EXPECT_EQ(access.modelSlug, "local/small");
    ASSERT_EQ(access.Env.size(), 1u);
    std::string_view settings = access.Env[0];
    auto const server = fmt::format("http://host.zelvik.internal:{}", access.port);
    ASSERT_THAT(settings, HasSubstr(server));
    // What is left after the server's address, up to the closing quote, is the path of the base
    // URL that OpenCode would use.
    settings.remove_prefix(settings.find(server) + server.size());
    std::string const path(settings.substr(0, settings.find('"')));
    // A 200 with the model's text shows that the path in the settings and the forwarding fit
    // together.
    EXPECT_THAT(ask(access, path + "/chat/completions"), AllOf(StartsWith("200 "), HasSubstr("Hello")));
    localModels.Shutdown();
}

} // namespace
} // namespace zelvik::sandbox
