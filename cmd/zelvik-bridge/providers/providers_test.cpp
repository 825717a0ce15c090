#include "providers/providers.h"

#include "llmserver/local_models.h"
#include "services/airuntime/adapters/direct/direct_adapter.h"
#include "testing/environment_variable.h"
#include "testing/error_text.h"
#include "testing/fake_adapter.h"
#include "testing/fake_codex/fake_codex.h"
#include "testing/fake_model.h"
#include "testing/recorded_log.h"
#include "testing/temporary_home.h"
#include "testing/test_clock.h"

#include <gmock/gmock.h>

namespace zelvik::providers {
namespace {

using namespace airuntimeprotocol;
using ::testing::Contains;
using ::testing::ElementsAre;
using testing::errorText;
using testing::FakeModel;
using testing::outline;
using testing::readAllEvents;
using ::testing::StartsWith;

struct ProvidersTest : ::testing::Test {
    ProvidersTest() { providers.start(); }
    ~ProvidersTest() override
    {
        providers.stop();
        (void)registry.Close();
        root.cancel();
        models.Shutdown();
        tasks.join(std::chrono::seconds(30));
    }

    std::vector<std::string> registered()
    {
        std::vector<std::string> lines;
        for (auto const& entry : registry.Snapshot(context))
            lines.push_back(fmt::format("{} {} {}", entry.ID, entry.Instance->RunnerID, entry.Health.State));
        return lines;
    }

    std::shared_ptr<Adapter> local() { return registry.Resolve(context, "local-desktop").value().adapter; }

    std::vector<EventEnvelope> runLocalTurn()
    {
        auto handle = local()->Start(context, request).value();
        return readAllEvents(handle.Events);
    }

    // Returns once the model has sent its first text.
    SessionHandle startLocalTurn()
    {
        auto handle = local()->Start(context, request).value();
        while (handle.Events.next(context).value().Kind != EventKind::messageDelta) { }
        return handle;
    }

    Context const context = Context::background();
    ExecutionRequest request = testing::sampleExecutionRequest();
    testing::TemporaryHome home;
    testing::EnvironmentVariable const engines { "LLAMA_DIR", testing::fakeEnginesFolder() };
    testing::EnvironmentVariable const bundled { "ZELVIK_BUNDLED_MODELS_DIR", home / "bundled" };
    ConfigStore config { home / "config.json", { .local_model_engine = "cpu", .local_data_dir = home.path() } };
    testing::RecordedLog log;
    testing::TestClock clock;
    Cancellation root { context };
    Tasks tasks { root.context(), log };
    llmserver::LocalModels models { config, tasks, log };
    runtime::localAIRuntimeRegistry registry { log };
    launch::ToolLauncher launcher { log, launch::Environment({ "PATH=" + (home / "bin").string() }) };
    builder::ToolNonces nonces;
    Providers providers { config, " install-1 ", launcher, models, registry, nonces, permission::defaultRuleset, tasks,
        log, log, clock };
};

TEST_F(ProvidersTest, RegistersAtStartAndAfterARefreshButNotAfterStop)
{
    auto const all = ElementsAre("claude-desktop desktop:install-1 unavailable",
        "cloud-desktop desktop:install-1 authentication-required", "codex-desktop desktop:install-1 unavailable",
        "cursor-desktop desktop:install-1 unavailable", "local-desktop desktop:install-1 unavailable",
        "opencode-desktop desktop:install-1 unavailable");
    EXPECT_THAT(registered(), all);

    auto const other = std::make_shared<testing::FakeAdapter>();
    ASSERT_TRUE(registry.Register(context, other));
    EXPECT_TRUE(providers.refreshManagedAIRuntimeProviders());
    EXPECT_THAT(other->calls(), ElementsAre("Close"));
    EXPECT_THAT(registered(), all);

    providers.stop();
    EXPECT_FALSE(providers.refreshManagedAIRuntimeProviders());
    EXPECT_THAT(registered(), ElementsAre());
}

TEST_F(ProvidersTest, AsksAToolForItsModelsAfterASignIn)
{
    ASSERT_EQ(clock.waitForSleeper(), std::chrono::minutes(30)) << "the refresh at the start has ended";
    testing::FakeCodex const codex(home / "bin");
    ASSERT_TRUE(providers.refreshManagedAIRuntimeProviders());
    auto const asked = [&] { return codex.messages("model/list").size(); };

    providers.refreshManagedCatalogueAfterLogin(context, "cursor");
    EXPECT_EQ(asked(), 0u);
    providers.refreshManagedCatalogueAfterLogin(context, "codex");
    auto const first = asked();
    EXPECT_GT(first, 0u);
    clock.advance(std::chrono::seconds(59));
    providers.refreshManagedCatalogueAfterLogin(context, "codex");
    EXPECT_EQ(asked(), first);
    clock.advance(std::chrono::seconds(1));
    providers.refreshManagedCatalogueAfterLogin(context, "codex");
    auto const second = asked();
    EXPECT_GT(second, first);

    Cancellation left(context);
    left.cancel();
    providers.refreshManagedCatalogues(left.context());
    EXPECT_EQ(asked(), second);
    providers.refreshManagedCatalogues(context);
    EXPECT_GT(asked(), second);
}

TEST_F(ProvidersTest, RegistersNothingWithoutItsFolders)
{
    providers.stop();
    log.take();
    ASSERT_TRUE(config.change([&](Config& changed) { changed.local_data_dir = home / "config.json"; }));
    Providers broken { config, " ", launcher, models, registry, nonces, permission::defaultRuleset, tasks, log, log,
        clock };
    ASSERT_TRUE(registry.Close());
    broken.start();
    EXPECT_THAT(registered(), ElementsAre());
    EXPECT_THAT(log.take(),
        Contains(StartsWith("warning: managed AI runtime providers unavailable: create managed provider directory: ")));
    root.cancel();
    tasks.join(std::chrono::seconds(30)); // its refresh of the model lists
}

TEST_F(ProvidersTest, ARunningTurnCanBeInterruptedAfterARefresh)
{
    FakeModel const model(home / "models/chat.gguf", { .responses = { { { { .content = "Hi", .hang = true } } } } });
    auto handle = startLocalTurn();
    ASSERT_TRUE(providers.refreshManagedAIRuntimeProviders());
    EXPECT_EQ(errorText(local()->Start(context, request)), "local model segment is already running");
    EXPECT_TRUE(local()->Interrupt(context, request.SegmentID));
    EXPECT_THAT(outline(readAllEvents(handle.Events)), ElementsAre("error cancelled", "status.changed cancelled"));
}

using LocalLlama = ProvidersTest;

TEST_F(LocalLlama, ListsAllModelsAndIsReadyOnceOneCanChat)
{
    EXPECT_EQ(local()->Describe(context)->Health.Message, "Install an on-device model to use local AI");
    EXPECT_EQ(errorText(local()->Start(context, request)), "local model is unavailable");

    FakeModel const speech(home / "models/a-speech.bin"), embedding(home / "models/b-embedding.gguf");
    EXPECT_EQ(local()->Describe(context)->Health.Message, "Install an on-device model to use local AI");

    FakeModel const nameless(home / "models/ .gguf"), chat(home / "models/chat.gguf");
    auto const instance = registry.Resolve(context, "local-desktop").value().instance;
    EXPECT_TRUE(instance.Health.ready());
    EXPECT_EQ(json::encode(instance.Models),
        R"([{"id":"a-speech","label":"a-speech","purpose":"speech"},)"
        R"({"id":"b-embedding","label":"b-embedding","purpose":"embeddings"},)"
        R"({"id":"chat","label":"chat","purpose":"chat"}])");
}

TEST_F(LocalLlama, IsNotReadyWithoutItsServer)
{
    FakeModel const model(home / "models/chat.gguf");
    clock.waitForSleeper(); // no other thread may read the environment while it changes
    testing::EnvironmentVariable const withoutServer[] = { { "LLAMA_DIR", "" }, { "PATH", "" } };
    EXPECT_EQ(local()->Describe(context)->Health.Message, "The program llama-server was not found");
    EXPECT_EQ(errorText(local()->Start(context, request)), "local model is unavailable");
}

TEST_F(LocalLlama, StreamsThePreferredModelsAnswer)
{
    FakeModel const first(home / "models/a.gguf");
    FakeModel const preferred(home / "models/b.gguf",
        { .responses
            = { { { { .content = "Good " }, { .data = "not JSON" }, { .data = "[DONE]" }, { .content = "day" } } } } });
    ASSERT_TRUE(config.change([](Config& changed) { changed.preferred_local_model = "b"; }));

    auto const events = runLocalTurn();
    ASSERT_THAT(outline(events),
        ElementsAre("status.changed running", "message.delta Good ", "message.delta day", "message.completed Good day",
            "usage.updated", "status.changed completed"));
    EXPECT_EQ(json::encode(events[4].Data.Usage), R"({"inputTokens":12,"outputTokens":7})");
    EXPECT_EQ(json::encode(preferred.requests().at(0).body),
        R"({"messages":[{"content":"","role":"system"},{"content":"Hi","role":"user"}],"model":"b","stream":true})");

    EXPECT_TRUE(local()->Stop(context, request.SegmentID)) << "an idle segment can be stopped";
    EXPECT_EQ(errorText(local()->Interrupt(context, request.SegmentID)), "local model segment is not running");
}

TEST_F(LocalLlama, TakesTheLastUsageThatTheServerReports)
{
    FakeModel const model(home / "models/a.gguf",
        { .responses = { { .body = "data: {\"choices\":[{\"delta\":{\"content\":\"Hi\"}}]}\n\n"
                                   "data: {\"usage\":{\"prompt_tokens\":7,\"completion_tokens\":1}}\n\n"
                                   "data: {\"usage\":{\"prompt_tokens\":0,\"completion_tokens\":2}}\n\n" } } });
    auto const events = runLocalTurn();
    ASSERT_EQ(events.size(), 5u);
    EXPECT_EQ(json::encode(events[3].Data.Usage), R"({"inputTokens":7,"outputTokens":2})");
}

TEST_F(LocalLlama, SendsTheResponseSchema)
{
    FakeModel const model(home / "models/chat.gguf");
    request.ModelID = " chat ";
    request.Response = { "json", { R"({ "type": "object" })" } };
    runLocalTurn();
    auto body = model.requests().at(0).body;
    EXPECT_EQ(
        json::encode(body["response_format"]), R"({"json_schema":{"schema":{"type":"object"}},"type":"json_schema"})");
    EXPECT_EQ(body["max_tokens"].integer(), 4096);
}

TEST_F(LocalLlama, SaysWhetherTheAnswerOrTheTextIsTooLong)
{
    testing::ModelResponse const half { .steps = { { .content = "Half" } }, .finishReason = "length" };
    FakeModel const model(home / "models/chat.gguf", { .responses = { half, half }, .contextBytes = 1000 });
    auto events = runLocalTurn();
    EXPECT_EQ(outline(events).back(), "status.changed completed");
    EXPECT_THAT(
        outline(events), ::testing::Contains(::testing::StartsWith("message.completed Half\n\n*(The answer is")));

    request.Response = { "json", { R"({ "type": "object" })" } };
    EXPECT_THAT(outline(runLocalTurn()), ::testing::Contains("error answer_too_long"));

    request.Response = {};
    request.Input = std::string(2000, 'x');
    events = runLocalTurn();
    ASSERT_EQ(outline(events)[1], "error context_too_long");
    EXPECT_THAT(json::encode(events[1]), ::testing::HasSubstr("This text is too long for this model. Shorten it"));
}

TEST_F(LocalLlama, FailsATurnWhoseAnswerIsCutOff)
{
    std::vector<testing::ModelResponse> const responses = {
        { { { .content = "Half", .error = "out of memory" } } },
        { { { .content = "Half", .crash = true } } },
        { .status = 500 },
    };
    FakeModel const model(home / "models/chat.gguf", { .responses = responses });
    for (std::size_t i = 0; i < responses.size(); ++i) {
        auto events = outline(runLocalTurn());
        std::erase(events, "message.delta Half");
        EXPECT_THAT(events, ElementsAre("status.changed running", "error provider_error", "status.changed failed"))
            << i;
        if (!responses[i].steps.empty() && responses[i].steps[0].crash) {
            ASSERT_TRUE(model.waitForRunningServers(0));
        }
    }
    EXPECT_EQ(outline(runLocalTurn()).back(), "status.changed completed");
}

TEST_F(LocalLlama, TellsByACodeWhatTheUserCanChange)
{
    auto const refused = local()->Start(context, request);
    EXPECT_EQ(refused.error().detail<airuntime::direct::SafeRuntimeError>()->Code, "no_local_model");

    FakeModel const model(home / "models/chat.gguf");
    request.Input.assign(250'000, 'x');
    EXPECT_THAT(outline(runLocalTurn()), Contains("error context_too_long"));
    ASSERT_TRUE(config.change([](Config& changed) { changed.local_models_disabled = true; }));
    EXPECT_THAT(outline(runLocalTurn()), Contains("error local_models_disabled"));
}

TEST_F(LocalLlama, StartsNoServerForAnUnusableModel)
{
    FakeModel const model(home / "models/chat.gguf");
    FakeModel const speech(home / "models/speech.bin");
    for (auto const* id : { "missing", "speech" }) {
        request.ModelID = id;
        EXPECT_EQ(outline(runLocalTurn()).back(), "status.changed failed") << id;
    }
    request.ModelID = "chat";
    ASSERT_TRUE(config.change([](Config& changed) { changed.local_models_disabled = true; }));
    EXPECT_TRUE(local()->Describe(context)->Health.ready());
    EXPECT_EQ(outline(runLocalTurn()).back(), "status.changed failed");
    EXPECT_TRUE(model.starts().empty() && speech.starts().empty());
}

TEST_F(LocalLlama, RunsTheNextTurnAfterAReaderHasLeft)
{
    FakeModel const model(home / "models/chat.gguf", { .responses = { { { { .content = "x", .repeat = 500 } } } } });
    startLocalTurn(); // and its stream is destroyed

    auto const deadline = context.withTimeout(std::chrono::seconds(30));
    auto next = local()->Start(context, request);
    while (!next && deadline.sleep(std::chrono::milliseconds(5)))
        next = local()->Start(context, request);
    ASSERT_EQ(errorText(next), "");
    EXPECT_EQ(outline(readAllEvents(next->Events)).back(), "status.changed completed");
}

} // namespace
} // namespace zelvik::providers
