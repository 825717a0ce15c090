#include "llmserver/local_models.h"

#include "testing/environment_variable.h"
#include "testing/fake_model.h"
#include "testing/recorded_log.h"
#include "testing/temporary_home.h"

#include <gmock/gmock.h>

namespace zelvik::llmserver {
namespace {

using ::testing::ElementsAre;
using testing::FakeModel;
using ::testing::HasSubstr;

class LocalModelsTest : public ::testing::Test {
protected:
    void change(std::function<void(Config&)> const& edit) { ASSERT_TRUE(config.change(edit)); }

    std::string complete(std::string_view model, CompletionPrompt const& prompt = { "Be brief.", "Hello" })
    {
        auto const answer = models.localCompleteModel(Context::background(), model, prompt);
        return answer ? *answer : "error: " + answer.error().text();
    }

    testing::TemporaryHome const home;
    testing::EnvironmentVariable const variables[3] { { "PATH", "" }, { "LLAMA_DIR", testing::fakeEnginesFolder() },
        { "ZELVIK_BUNDLED_MODELS_DIR", "" } };
    testing::RecordedLog log;
    ConfigStore config { home / "config.json", Config { .local_model_engine = "cpu", .local_data_dir = home.path() } };
    Tasks tasks { Context::background(), log };
    LocalModels models { config, tasks, log };
};

TEST_F(LocalModelsTest, AChatModelOrAPreferenceMakesALocalModelAvailable)
{
    EXPECT_FALSE(models.localModelAvailable());
    FakeModel const speech(home / "models/speech.bin");
    EXPECT_FALSE(models.localModelAvailable());
    change([](Config& values) { values.preferred_local_model = " not-installed "; });
    EXPECT_TRUE(models.localModelAvailable());
    change([](Config& values) { values.preferred_local_model = " "; });
    FakeModel const chat(home / "models/chat.gguf");
    EXPECT_TRUE(models.localModelAvailable());
    EXPECT_TRUE(log.take().empty());

    change([&](Config& values) { values.local_models_dir = (home / "models/chat.gguf").string(); });
    EXPECT_FALSE(models.localModelAvailable());
    EXPECT_THAT(log.take(),
        ElementsAre(HasSubstr("[code-agent] list installed models failed, treating as no local model: read ")));
}

TEST_F(LocalModelsTest, AnEmbeddingModelIsUsedForChatOnlyIfItIsPreferred)
{
    FakeModel const embedding(home / "models/a-Embedding.gguf");
    EXPECT_FALSE(models.preferredInstalledModel());
    EXPECT_FALSE(models.localModelAvailable());
    EXPECT_EQ(models.pickLocalModel().error().text(), "no local model installed; visit Setup -> Local Models");
    models.prewarm();
    EXPECT_EQ(models.existingManager(), nullptr) << "nothing to warm";

    FakeModel const vectors(home / "models/b.gguf");
    change([](Config& values) { values.embedding_model = "b"; });
    EXPECT_EQ(models.pickLocalModel(), "b") << "a chat model can be selected for embeddings too";
    FakeModel const chat(home / "models/c.gguf");
    EXPECT_EQ(models.pickLocalModel(), "c");
    EXPECT_EQ(models.preferredInstalledModel().value().ID, "c");
    change([](Config& values) { values.preferred_local_model = " a-Embedding "; });
    EXPECT_EQ(models.preferredInstalledModel().value().ID, "a-Embedding");
}

TEST_F(LocalModelsTest, TheEngineIsChosenOnlyWhenAServerStarts)
{
    FakeModel const chat(home / "models/chat.gguf");
    change([](Config& values) { values.local_model_engine = "auto"; });
    for (int request = 0; request < 3; ++request)
        EXPECT_THAT(complete("chat"), ::testing::Not(HasSubstr("error: ")));
    EXPECT_THAT(log.take(), ElementsAre(HasSubstr("engine"))) << "an index asks for thousands of embeddings";
}

TEST_F(LocalModelsTest, CompletesWithAnInstalledModel)
{
    auto const reply = [](std::string_view content) {
        return fmt::format(R"({{"Choices":[{{"message":{{"content":"{}"}}}},{{}}],"other":1}})", content);
    };
    auto const limit = std::size_t(1) << 20;
    auto const fill = limit - reply("").size();
    FakeModel const chat(home / "models/chat.gguf",
        { .responses = {
              { .body = reply(" Hi. ") },
              { .body = reply(std::string(fill, 'x')) },
              { .body = reply(std::string(fill + 1, 'x')) },
              { .body = reply(" ") },
              { .body = R"({"choices":[]})" },
              { .body = "Hi." },
              { .status = 500, .body = " out of memory\n" },
          } });
    EXPECT_EQ(complete("chat"), "Hi.");
    EXPECT_EQ(complete("chat", { "Reply in JSON.", "Hello", true }).size(), fill);
    EXPECT_EQ(complete("chat"), "error: local model completion exceeded the response limit");
    EXPECT_EQ(complete("chat"), "error: local model returned an empty completion");
    EXPECT_EQ(complete("chat"), "error: malformed completion from local model");
    EXPECT_EQ(complete("chat"), "error: malformed completion from local model");
    EXPECT_EQ(complete("chat"), "error: local model HTTP 500: out of memory");

    auto const requests = chat.requests();
    ASSERT_EQ(requests.size(), 7u);
    EXPECT_EQ(json::encode(requests[0].body),
        R"({"messages":[{"content":"Be brief.","role":"system"},{"content":"Hello","role":"user"}],)"
        R"("model":"chat","stream":false})");
    EXPECT_EQ(json::encode(*requests[1].body.find("response_format")),
        R"({"schema":{"type":"object"},"type":"json_object"})");

    change([](Config& values) { values.local_models_disabled = true; });
    EXPECT_EQ(complete("chat"), "error: local models are disabled on this device");
    EXPECT_THAT(complete("other"), HasSubstr(R"(model "other" not installed)"));
}

} // namespace
} // namespace zelvik::llmserver
