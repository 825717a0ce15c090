// Local models in the built program, with the fake llama-server.

#include "base/crypto.h"
#include "llmserver/manifest.h"
#include "test_program.h"
#include "testing/cloud.h"
#include "testing/fake_model.h"
#include "testing/file_server.h"

#include <csignal>

namespace zelvik {
namespace {

using namespace std::chrono_literals;
using testing::Daemon;
using testing::FakeModel;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

// No word of the query is in a document, but the fake model finds words with the same first four letters.
constexpr auto searchCall = R"({"jsonrpc":"2.0","id":1,"method":"tools/call","params":)"
                            R"({"name":"zelvik_search","arguments":{"query":"kettledrum vinegarette"}}})"
                            "\n";

class ProgramWithModels : public testing::Program {
protected:
    Command bridge(std::string mode) const
    {
        auto started = command({ "--mode", std::move(mode) });
        started.environment.push_back("LLAMA_DIR=" + testing::fakeEnginesFolder().string());
        return started;
    }

    std::string searchOverStdio() const
    {
        auto const timeout = Context::background().withTimeout(30s);
        Queue<std::string> responses(1);
        auto const onLine = [&](std::string_view line) { responses.tryPush(std::string(line)); };
        auto const process = ChildProcess::start(bridge("stdio"), { .onOutputLine = onLine }).value();
        EXPECT_TRUE(process->write(searchCall));
        auto response = responses.pop(timeout).value_or("");
        process->closeInput();
        EXPECT_EQ(process->wait(timeout).value().status, 0);
        return response;
    }

    // Signs in and publishes a catalogue with one embedding model.
    void configure(std::string const& modelFile, testing::FileServer::Behaviour behaviour = {})
    {
        llmserver::ManifestModel const entry { .id = "vectors",
            .best_for = { "embeddings" },
            .model_url = files.put("/model", modelFile, behaviour),
            .model_sha256 = crypto::sha256Hex(modelFile) };
        Config const values { .api_base = cloud.base(),
            .access_token = cloud.token,
            .tenant_id = 1,
            .local_model_manifest_url = files.put("/manifest", json::encode(llmserver::Manifest { 1, { entry } })),
            .local_data_dir = data };
        ASSERT_TRUE(makeFolder(configPath.parent_path(), Access::Private));
        ASSERT_TRUE(replaceFile(configPath, json::encode(values), Access::Private));
    }

    static bool eventually(std::function<bool()> const& condition)
    {
        for (auto const timeout = Context::background().withTimeout(30s); timeout.sleep(20ms);) {
            if (condition())
                return true;
        }
        return false;
    }

    testing::FileServer files;
    testing::Cloud cloud { { .documents
        = {
            { .ID = 1,
                .Title = "Descaling",
                .Body = "Boil vinegar in the kettle.",
                .UpdatedAt = "2026-03-01T10:00:00Z" },
            { .ID = 2, .Title = "Tables", .Body = std::string(9000, '|'), .UpdatedAt = "2026-03-02T10:00:00Z" },
        } } };
};

TEST_F(ProgramWithModels, AnInstalledEmbeddingModelFindsDocumentsByMeaning)
{
    testing::ModelScript const script { .contextBytes = 4000 }; // too small for one of the documents
    configure(json::encode(script));
    Daemon daemon(bridge("daemon"));
    auto const search = [&] { return daemon.send("POST", "/mcp/messages", searchCall).body; };
    ASSERT_EQ(daemon.send("POST", "/sync").status, 200);
    EXPECT_THAT(search(), Not(HasSubstr("Descaling")));

    ASSERT_EQ(daemon.send("PUT", "/local-models/embedding", R"({"model":""})").status, 200); // the install undoes this
    EXPECT_THAT(daemon.send("POST", "/local-models/install/vectors").body, Not(HasSubstr("error")));
    EXPECT_TRUE(eventually([&] { return search().contains("Descaling"); }));
    EXPECT_THAT(search(), Not(HasSubstr("Tables")));

    FakeModel const model(data / "models/vectors.gguf", script);
    EXPECT_THAT(searchOverStdio(), HasSubstr("Descaling"));
    EXPECT_EQ(model.starts().size(), 1u) << "a stdio bridge asks the daemon, even if an assistant has started it";

    ASSERT_EQ(daemon.send("PUT", "/local-models/embedding", R"({"model":""})").status, 200);
    EXPECT_EQ(model.runningServers(), 0);
    EXPECT_THAT(search(), Not(HasSubstr("Descaling")));
}

TEST_F(ProgramWithModels, ASearchNeverWaitsForTheEmbeddingModel)
{
    FakeModel const model(data / "models/embedding.gguf");
    configure("");
    {
        Daemon daemon(bridge("daemon"));
        ASSERT_EQ(daemon.send("POST", "/sync").status, 200);
        EXPECT_TRUE(model.waitForRequests(1));
        EXPECT_TRUE(
            eventually([&] { return daemon.send("POST", "/mcp/messages", searchCall).body.contains("Descal"); }));
    }
    EXPECT_THAT(searchOverStdio(), Not(HasSubstr("Descaling")));
    EXPECT_EQ(model.starts().size(), 1u) << "without the daemon there is only the full-text search";

    auto const ready = home / "ready", answer = home / "answer";
    FakeModel const slow(model.path(),
        { .readyWhenFile = ready, .responses = { { { { .waitForFile = answer } } } }, .repeatLast = true });
    Daemon daemon(bridge("daemon"));
    auto const search = [&] {
        auto const start = SteadyClock::now();
        auto const found = daemon.send("POST", "/mcp/messages", searchCall).body.contains("Descaling");
        return std::pair(found, SteadyClock::now() - start);
    };
    auto fastest = Duration::max(); // on a busy computer any single one may be slow
    for (int i = 0; i < 5; ++i) {
        auto const [found, time] = search();
        EXPECT_FALSE(found);
        fastest = std::min(fastest, time);
    }
    EXPECT_LT(fastest, 1500ms) << "while the server starts";
    EXPECT_TRUE(model.waitForStarts(2));
    ASSERT_TRUE(createFile(ready, "", Access::Ordinary));
    EXPECT_TRUE(
        eventually([&] { return daemon.send("GET", "/local-models/warm?model=embedding").body.contains("true"); }));
    auto const [found, time] = search();
    EXPECT_FALSE(found);
    EXPECT_LT(time, 10s) << "while the server is busy";
    ASSERT_TRUE(createFile(answer, "", Access::Ordinary));
    EXPECT_TRUE(eventually([&] { return search().first; }));
    EXPECT_EQ(model.starts().size(), 2u) << "searches share one start";
}

TEST_F(ProgramWithModels, OnlyTheDaemonWarmsAModelAndItStopsItAtExit)
{
    FakeModel const model(data / "models/chat.gguf"), withoutIndex(data / "models/embedding.gguf");
    EXPECT_THAT(searchOverStdio(), HasSubstr("result"));
    EXPECT_THAT(model.starts(), IsEmpty());
    EXPECT_THAT(withoutIndex.starts(), IsEmpty());

    Daemon daemon(bridge("daemon"));
    EXPECT_TRUE(eventually([&] { return daemon.send("GET", "/local-models/warm").body.contains("true"); }));
    daemon.process().terminate();
    EXPECT_EQ(daemon.waitForExit(), 0);
    EXPECT_EQ(model.runningServers(), 0);
}

TEST_F(ProgramWithModels, ADownloadContinuesAfterTheDaemonWasKilled)
{
    configure(std::string(5000, 'x'), { .pauseAt = 3000 });
    {
        Daemon daemon(bridge("daemon"));
        std::jthread const client([&] { daemon.send("POST", "/local-models/install/vectors"); });
        EXPECT_TRUE(
            eventually([&] { return readFile(data / "models/vectors.gguf.partial").value_or("").size() == 3000; }));
        kill(daemon.process().id(), SIGKILL);
    }
    files.resume();
    Daemon daemon(bridge("daemon"));
    EXPECT_EQ(daemon.send("GET", "/local-models/installed").body, "{\"models\":null}\n");
    EXPECT_THAT(daemon.send("POST", "/local-models/install/vectors").body, HasSubstr(R"("done","bytes":5000)"));
    EXPECT_THAT(files.ranges("/model"), ::testing::ElementsAre("", "bytes=3000-"));
}

} // namespace
} // namespace zelvik
