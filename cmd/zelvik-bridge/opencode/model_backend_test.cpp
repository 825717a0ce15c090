#include "opencode/engine_backend.h"

#include "lib/sealedbox/test_seal.h"
#include "opencode/test_engine.h"
#include "testing/fake_model.h"

namespace zelvik::opencode {
namespace {

using testing::errorText;
using ::testing::StartsWith;

struct BackendTest : TestEngine {
    std::string errorOf(std::string const& provider, launch::openRouterOverride const& delivered)
    {
        return errorText(resolve(provider, delivered));
    }

    Result<opencodeBackend> resolve(std::string const& provider, launch::openRouterOverride const& delivered)
    {
        change([&](auto&, auto& parameters) { parameters.engineProvider = provider; });
        run->credentials.installCredentialState({}, delivered, {});
        return resolveOpencodeBackend(Context::background(), *run, config, models, " HIGH ");
    }
};

TEST_F(BackendTest, NamesProviderModelAndKey)
{
    change([](auto& record, auto&) { record.Model = " a/b/c "; });
    struct Case {
        char const* provider;
        launch::openRouterOverride delivered;
        char const* expected; // provider|model|slug|address|environment
    };
    for (auto const& [provider, delivered, expected] : {
             Case { "subscription", {}, "a|b/c|a/b/c||" },
             Case { "local", { .BaseURL = "http://l" }, "local|a/b/c|local/a/b/c|http://l|" },
             Case { "opencode-go", { "http://g", "", "k" },
                 "opencode-go|a/b/c|opencode-go/a/b/c|http://g|OPENCODE_GO_API_KEY=k" },
             Case { "openrouter", { "http://o", "", "k" }, "openrouter|a/b/c|openrouter/a/b/c||OPENROUTER_API_KEY=k" },
         }) {
        auto const backend = resolve(provider, delivered).value();
        EXPECT_EQ(fmt::format("{}|{}|{}|{}|{}", backend.providerID, backend.modelID, backend.modelSlug, backend.baseURL,
                      text::join(backend.serveEnv, ",")),
            expected);
        EXPECT_EQ(backend.configured, std::string_view(provider) == "subscription");
    }
    EXPECT_EQ(errorOf("opencode-go", { "", "", "k" }),
        "no personal OpenCode Go credential was delivered for the opencode engine");
    EXPECT_EQ(errorOf("openrouter", { "http://o" }), "no OpenRouter key was delivered for the opencode engine");
}

TEST_F(BackendTest, TheRunsOwnEffortGoesFirst)
{
    for (auto const& [own, expected] :
        { std::pair("", "high"), std::pair("Low", "low"), std::pair(" Disabled", ""), std::pair("none", "") }) {
        change([&](auto&, auto& parameters) { parameters.reasoningEffort = own; });
        EXPECT_EQ(resolve("openrouter", { .APIKey = "k" }).value().reasoningEffort, expected) << own;
    }
}

TEST_F(BackendTest, KeepsTheServerOfALocalModelRunning)
{
    testing::EnvironmentVariable const engines("LLAMA_DIR", testing::fakeEnginesFolder().native());
    EXPECT_EQ(errorText(ensureLocalLlamaBaseURL(Context::background(), config, models, " ")),
        "no local model installed; visit Setup -> Local Models");
    testing::FakeModel const model(home / "data/models/scripted.gguf");
    {
        auto const backend = resolve("local", {}).value();
        EXPECT_THAT(backend.baseURL, StartsWith("http://127.0.0.1:"));
        EXPECT_TRUE(backend.baseURL.ends_with("/v1"));
        EXPECT_TRUE(backend.localServer);
        EXPECT_EQ(model.runningServers(), 1);
    }
    EXPECT_TRUE(ensureLocalLlamaBaseURL(Context::background(), config, models, ""));
    EXPECT_TRUE(config.change([](Config& changed) { changed.local_models_disabled = true; }));
    EXPECT_EQ(errorOf("local", {}), "local models are disabled on this device");
    models.Shutdown();
    EXPECT_EQ(errorOf("local", {}), "the local model manager is unavailable");
}

TEST_F(BackendTest, OpensTheKeyThatARequestDelivers)
{
    auto const keys = Keypair::Generate().value();
    auto const seal = std::bind_front(testing::sealFor, keys);
    auto const apply = [&](std::string const& cli, std::string const& provider, runs::SealedBackend const& backend,
                           Keypair const* with) -> std::string {
        runs::RunRecord record { .Cli = cli, .CLIModel = "own" };
        runs::RunParameters parameters { .backend = backend };
        auto const opened = applyEngineBackend(record, parameters, provider, with, log);
        if (!opened)
            return opened.error().text();
        return fmt::format(
            "{}|{}|{}|{}|{}", parameters.engineProvider, record.Model, opened->BaseURL, opened->Model, opened->APIKey);
    };
    runs::SealedBackend const sealed { " http://o ", " m ", " " + seal("sk-1") + "\n" };
    struct Case {
        char const* cli;
        char const* provider;
        runs::SealedBackend backend;
        Keypair const* keys;
        char const* expected;
    };
    for (auto const& [cli, provider, backend, with, expected] : {
             Case { "opencode", "Native", sealed, nullptr, "subscription|own|||" },
             Case { "opencode", "local", sealed, nullptr, "local|m||m|" },
             Case { "opencode", "", sealed, &keys, "openrouter|m|http://o|m|sk-1" },
             Case { "claude", "", sealed, &keys, "||http://o|m|sk-1" },
             Case { "claude", "", { "", "m", " " }, &keys, "||||" },
             Case { "claude", "", { "http://o", "m", "" }, &keys,
                 "the selected opencode backend requires a sealed credential" },
             Case { "opencode", "", sealed, nullptr, "this agent cannot open the selected opencode credential" },
             Case { "opencode", "", { "http://o", "m", "AAAA" }, &keys,
                 "could not open the selected opencode credential" },
             Case { "opencode", "", { "http://o", "m", seal("") }, &keys, "the selected opencode credential is empty" },
         })
        EXPECT_EQ(apply(cli, provider, backend, with), expected) << cli << provider;
}

} // namespace
} // namespace zelvik::opencode
