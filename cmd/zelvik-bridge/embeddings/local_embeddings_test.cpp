#include "embeddings/local_embeddings.h"

#include "base/crypto.h"
#include "base/queue.h"
#include "embeddings/embedding_routes.h"
#include "net/http_server.h"
#include "testing/environment_variable.h"
#include "testing/fake_model.h"
#include "testing/recorded_log.h"
#include "testing/test_clock.h"
#include "wiki/test_wiki.h"

#include <future>
#include <gmock/gmock.h>
#include <thread>

namespace zelvik::embeddings {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

std::vector<std::string> inputOf(http::Request& request)
{
    auto const body = request.body().value();
    request.setBody(body);
    auto const decoded = json::decode(body).value();
    return json::decode<std::vector<std::string>>(json::encode(*decoded.find("input"))).value();
}

// Each vector begins with the length of its text. The vectors come in reverse order, so the client must use the index.
void respondWithLengths(http::Request& request, http::Reply& reply)
{
    json::Array data;
    for (auto const& text : inputOf(request)) {
        data.push_back(json::Object {
            { "index", data.size() }, { "embedding", json::Array { static_cast<double>(text.size()), 0.5 } } });
    }
    std::ranges::reverse(data);
    http::writeJSON(reply, 200, json::Object { { "object", "list" }, { "data", data } });
}

// A provider whose server runs in the test, so that the test can script each response.
class ScriptedProvider final : public localEmbeddingProvider {
public:
    ~ScriptedProvider() override { server_->shutdown(0s); }

    Result<std::vector<EmbeddingVector>> Embed(Context const& context, std::vector<std::string> const& texts) override
    {
        return requestLocalEmbeddingVectors(context, fmt::format("http://127.0.0.1:{}/", server_->port()), id_, texts);
    }
    Result<EmbeddingVector> embedQuery(Context const& context, std::string const& query) override
    {
        return TRY(Embed(context, { query })).front();
    }
    std::string const& ModelID() const override { return id_; }

    http::Handler handler = respondWithLengths; // set it only between requests

private:
    std::string const id_ = "e-Embedding";
    std::unique_ptr<http::Server> const server_ = http::Server::listen(
        0, [this](auto& request, auto& reply) { handler(request, reply); }, silentLog())
                                                      .value();
    std::jthread const serving_ { [this] { (void)server_->serve(); } };
};

class LocalEmbeddingsTest : public testing::TestWiki {
protected:
    LocalEmbeddingsTest()
    {
        EXPECT_TRUE(config.change([&](Config& values) { values.local_models_dir = home.path(); }));
        for (auto const* name : { "chat.gguf", "e-Embedding.gguf" })
            EXPECT_TRUE(createFile(home / name, "GGUF", Access::Ordinary));
    }

    std::vector<std::string> stored()
    {
        auto rows = cache->read(context,
            "SELECT doc_id || ' ' || model || ' ' || dimensions || ' ' || length(vector) || ' ' || created_at "
            "FROM embeddings ORDER BY doc_id");
        std::vector<std::string> all;
        while (rows && rows->next().value())
            all.emplace_back(rows->text(0));
        return all;
    }

    std::string route(std::string method, std::string body = {})
    {
        http::Request request(std::move(method), "/local-models/embedding", std::move(body));
        http::RecordedReply reply;
        routes.serve(request, reply);
        return fmt::format("{} {}", reply.status(), reply.body);
    }

    testing::RecordedLog log;
    testing::TestClock clock;
    testing::EnvironmentVariable const noPrograms { "PATH", "" };
    std::shared_ptr<ScriptedProvider> const provider = std::make_shared<ScriptedProvider>();
    Cancellation running { context };
    Tasks tasks { running.context(), log };
    llmserver::LocalModels localModels { config, tasks, silentLog() };
    EmbeddingModels installedModels { config, localModels };
    EmbeddingModels models { config, localModels, provider };
    LocalEmbeddings embeddings { config, *cache, models, tasks, log, clock };
    SemanticSearch search { config, *cache, models };
    EmbeddingRoutes embeddingRoutes { config, models, embeddings, search };
    api::RouteTable routes = [this] {
        api::RouteTable all;
        embeddingRoutes.registerRoutes(all);
        return all;
    }();
};

TEST(EmbeddingText, JoinsTitleSummaryAndBodyUpToTheLimit)
{
    EXPECT_EQ(localEmbeddingText(" Title ", "", "\nbody\n"), "Title\n\nbody");
    EXPECT_EQ(localEmbeddingText(" ", "", ""), "");
    std::string const longest(16'000, 'x');
    EXPECT_EQ(localEmbeddingText("", "", longest), longest);
    EXPECT_EQ(localEmbeddingText("", longest + "é", ""), longest.substr(3) + "...");
}

TEST_F(LocalEmbeddingsTest, EmbedsNewAndChangedDocuments)
{
    for (std::int64_t id = 1; id <= 17; ++id)
        add({ { id, "a", "" } });
    add({ { 20, "", "" }, { 21, "archived", "", { .archived = true } }, { 22, "other tenant", "", { .tenant = 2 } } });
    EXPECT_EQ(embeddings.refreshLocalEmbeddings(context), 17u);
    EXPECT_THAT(stored(), ::testing::SizeIs(17));
    EXPECT_EQ(stored().front(), "1 e-Embedding 2 8 2026-03-14T09:00:00Z");
    EXPECT_EQ(embeddings.refreshLocalEmbeddings(context), 0u);

    auto const snippet = [&](std::string const& text) {
        run("UPDATE docs SET body_text = ? WHERE id = 3", text);
        EXPECT_EQ(embeddings.refreshLocalEmbeddings(context), 1u);
        auto rows = cache->read(context, "SELECT text_snippet FROM embeddings WHERE doc_id = 3").value();
        EXPECT_TRUE(rows.next().value());
        return std::string(rows.text(0));
    };
    EXPECT_EQ(snippet(" " + std::string(360, 'x')), std::string(360, 'x'));
    EXPECT_EQ(snippet(std::string(361, 'x')), std::string(357, 'x') + "...");
    EXPECT_THAT(stored(), ::testing::SizeIs(17));
}

TEST_F(LocalEmbeddingsTest, LooksOnlyAtDocumentsThatHaveChanged)
{
    add({ { 1, "a", "" }, { 2, "b", "" }, { 3, "archived", "", { .archived = true } } });
    provider->handler = [&](http::Request& request, http::Reply& reply) {
        if (std::ranges::count(inputOf(request), "b") > 0)
            run("UPDATE docs SET title = 'changed meanwhile' WHERE id = 2");
        respondWithLengths(request, reply);
    };
    EXPECT_EQ(embeddings.refreshLocalEmbeddings(context), 2u);
    EXPECT_EQ(embeddings.refreshLocalEmbeddings(context), 1u) << "the one that was changed during the refresh";
    run("UPDATE docs SET is_archived = NOT is_archived");
    EXPECT_EQ(embeddings.refreshLocalEmbeddings(context), 1u) << "the one that is back from the archive";
    run("UPDATE docs SET is_archived = 0, cached_at = 'later'");
    EXPECT_EQ(embeddings.refreshLocalEmbeddings(context), 0u);

    // A text that changes unnoticed shows whether it is read.
    run("DROP TRIGGER embedded_docs_au");
    run("UPDATE docs SET title = 'unnoticed'");
    EXPECT_EQ(embeddings.refreshLocalEmbeddings(context), 0u);
}

TEST_F(LocalEmbeddingsTest, SendsTextsTogetherAndSkipsWhatFails)
{
    for (std::int64_t id = 1; id <= 40; ++id)
        add({ { id, id == 20 ? "refused" : id == 21 ? "infinite" : "a", "" } });
    std::vector<std::size_t> requests;
    provider->handler = [&](http::Request& request, http::Reply& reply) {
        auto const texts = inputOf(request);
        requests.push_back(texts.size());
        if (std::ranges::count(texts, "refused") > 0)
            return reply.send(503, " busy\n");
        if (std::ranges::count(texts, "infinite") > 0)
            return reply.send(200, R"({"data":[{"embedding":[1e300]}]})");
        respondWithLengths(request, reply);
    };
    EXPECT_EQ(embeddings.refreshLocalEmbeddings(context), 38u);
    EXPECT_THAT(stored(), ::testing::SizeIs(38));
    std::vector<std::size_t> expected { 16, 16, 8 };
    expected.insert(expected.begin() + 2, 16, 1); // after the second one has failed
    EXPECT_EQ(requests, expected);
    EXPECT_THAT(log.take(), ElementsAre(::testing::StartsWith("local embeddings: skipped 2 document(s)")));

    provider->handler = respondWithLengths;
    EXPECT_EQ(embeddings.refreshLocalEmbeddings(context), 2u) << "skipped documents are tried again";

    // Together no longer than one long text
    for (auto const& [id, length] :
        { std::pair(1, 15'000), std::pair(2, 900), std::pair(3, 200), std::pair(4, 16'000) })
        run("UPDATE docs SET title = ?, updated_at = ? WHERE id = ?", std::string(length, 'x'), 9 - id, id);
    requests.clear();
    provider->handler = [&](http::Request& request, http::Reply& reply) {
        requests.push_back(inputOf(request).size());
        respondWithLengths(request, reply);
    };
    EXPECT_EQ(embeddings.refreshLocalEmbeddings(context), 4u);
    EXPECT_THAT(requests, ElementsAre(2, 1, 1));
}

TEST_F(LocalEmbeddingsTest, KeepsWhatWasEmbeddedBeforeACancellation)
{
    std::string const text(10'000, 'x');
    add({ { 1, text, "" }, { 2, text, "" }, { 3, text, "" } });
    Cancellation refresh(context);
    provider->handler = [&, requests = 0](http::Request& request, http::Reply& reply) mutable {
        if (++requests == 3)
            refresh.cancel();
        respondWithLengths(request, reply);
    };
    EXPECT_TRUE(embeddings.refreshLocalEmbeddings(refresh.context()).error().is(Cause::Cancelled));
    EXPECT_THAT(stored(), ::testing::SizeIs(2));
}

TEST_F(LocalEmbeddingsTest, HalvesATextThatOverflowsTheContext)
{
    std::string chinese;
    for (int i = 0; i < 5000; ++i)
        chinese += "茶";
    add({ { 1, "a", "" }, { 2, chinese, "" }, { 3, "never fits " + std::string(5000, 'x'), "" } });
    std::vector<std::string> accepted;
    provider->handler = [&](http::Request& request, http::Reply& reply) {
        auto const texts = inputOf(request);
        for (auto const& text : texts) {
            if (text.size() > 10'000)
                return reply.send(400, R"({"error":{"code":400,"type":"exceed_context_size_error"}})");
            if (text.size() > 4000 || text.starts_with("never"))
                return reply.send(500, R"({"error":{"message":"input is too large to process. increase the size"}})");
        }
        accepted.insert(accepted.end(), texts.begin(), texts.end());
        respondWithLengths(request, reply);
    };
    EXPECT_EQ(embeddings.refreshLocalEmbeddings(context), 2u);
    EXPECT_THAT(accepted, ::testing::UnorderedElementsAre("a", chinese.substr(0, 3750)));
    EXPECT_THAT(log.take(), ElementsAre(HasSubstr("skipped 1 document(s), the last was document 3")));
    EXPECT_EQ(embeddings.refreshLocalEmbeddings(context), 0u) << "the stored hash is that of the whole text";
}

TEST_F(LocalEmbeddingsTest, EndsTheRefreshWhenTheServerCannotStart)
{
    add({ { 1, "a", "" }, { 2, "b", "" } });
    LocalEmbeddings withoutServer(config, *cache, installedModels, tasks, log, clock);
    auto const refreshed = withoutServer.refreshLocalEmbeddings(context);
    ASSERT_FALSE(refreshed);
    EXPECT_THAT(refreshed.error().text(), ::testing::StartsWith("start local embedding model: locate binary"));
}

// The vectors of two models can't be compared, also if their files have the same name.
TEST_F(LocalEmbeddingsTest, AReplacedModelFileGetsVectorsOfItsOwn)
{
    testing::EnvironmentVariable const engines("LLAMA_DIR", testing::fakeEnginesFolder());
    auto const path = home / "e-Embedding.gguf";
    testing::FakeModel const model(path);
    add({ { 1, "kettle", "" }, { 2, "garden", "" }, { 3, "new", "" }, { 4, "garage", "" } });
    // As they were stored before the id told the file: with this one, and with one that stood there earlier.
    for (auto const& [doc, title, storedAt] : { std::tuple(1, "kettle", "2999"), std::tuple(2, "garden", "1999") }) {
        run("INSERT INTO embeddings (tenant_id, doc_id, model, dimensions, vector, content_hash, created_at) "
            "VALUES (1, ?, 'e-Embedding', 1, x'00000000', ?, ?)",
            doc, crypto::sha256Hex(title), storedAt);
    }
    LocalEmbeddings indexed(config, *cache, installedModels, tasks, log, clock);
    SemanticSearch installedSearch(config, *cache, installedModels);
    auto const found = [&] {
        while (true) { // a busy computer may take longer than a search waits
            if (auto const matches = installedSearch.find(context, 1, { .text = "garden", .limit = 9 }))
                return matches->rows;
        }
    };
    // As the last release stored it, whose ids told the file
    run("INSERT INTO embeddings (tenant_id, doc_id, model, dimensions, vector, content_hash, created_at) "
        "VALUES (1, 4, ?, 1, x'00000000', ?, '2026')",
        installedModels.provider().value()->FileID(), crypto::sha256Hex("garage"));
    EXPECT_EQ(indexed.refreshLocalEmbeddings(context), 2u) << "the vectors of the first and the last are still good";
    EXPECT_THAT(stored(), ::testing::Each(HasSubstr(" e-Embedding ")));
    EXPECT_THAT(stored(), ::testing::SizeIs(4));
    EXPECT_EQ(found().size(), 1u);

    auto const original = readFile(path).value();
    testing::FakeModel const successor(path, { .loadMs = 1 });
    EXPECT_THAT(found(), IsEmpty());
    EXPECT_EQ(indexed.refreshLocalEmbeddings(context), 4u);
    EXPECT_EQ(found().size(), 1u);

    ASSERT_TRUE(replaceFile(path, original, Access::Ordinary));
    EXPECT_EQ(indexed.refreshLocalEmbeddings(context), 0u) << "a copy of the same file";
}

TEST_F(LocalEmbeddingsTest, EndsTheRefreshWhenTheModelFileIsReplaced)
{
    testing::EnvironmentVariable const engines("LLAMA_DIR", testing::fakeEnginesFolder());
    auto const path = home / "e-Embedding.gguf";
    testing::FakeModel const model(
        path, { .responses = { {}, { .steps = { { .waitForFile = (home / "replaced").string() } } } } });
    std::string const text(10'000, 'x');
    add({ { 1, text, "" }, { 2, text, "" }, { 3, text, "" } });
    LocalEmbeddings indexed(config, *cache, installedModels, tasks, log, clock);
    auto refreshed = std::async(std::launch::async, [&] { return indexed.refreshLocalEmbeddings(context); });
    ASSERT_TRUE(model.waitForRequests(2));
    testing::FakeModel const successor(path);
    ASSERT_TRUE(createFile(home / "replaced", "", Access::Ordinary));
    EXPECT_TRUE(refreshed.get().error().is(errModelUnavailable));
    EXPECT_THAT(stored(), ::testing::SizeIs(1));
    EXPECT_EQ(indexed.refreshLocalEmbeddings(context), 3u);
}

TEST_F(LocalEmbeddingsTest, StopsAfterTheCurrentRequestWhenTheSettingsChange)
{
    std::string const text(10'000, 'x');
    for (std::int64_t id = 1; id <= 17; ++id)
        add({ { id, text, "" } });
    std::function<void()> const changes[] = {
        [&] { (void)config.change([](Config& values) { values.embedding_model = "chat"; }); },
        [&] { (void)config.change([](Config& values) { values.tenant_id = 2; }); },
        [&] { embeddings.disable(true); },
    };
    for (auto const& change : changes) {
        provider->handler = [&](http::Request& request, http::Reply& reply) {
            change();
            respondWithLengths(request, reply);
        };
        EXPECT_EQ(embeddings.refreshLocalEmbeddings(context), 1u);
        ASSERT_TRUE(config.change([](Config& values) { values.tenant_id = 1; }));
    }
}

TEST_F(LocalEmbeddingsTest, RejectsInvalidResponses)
{
    // The first text is the reply to send.
    provider->handler = [&](http::Request& request, http::Reply& reply) {
        EXPECT_EQ(request.path, "/v1/embeddings");
        auto const body = http::readJSON(request).value();
        EXPECT_EQ(body.textAt("model"), "e-Embedding");
        EXPECT_EQ(*body.find("input")->array()->at(1).text(), "b");
        reply.send(200, *body.find("input")->array()->at(0).text());
    };
    struct {
        char const* body;
        char const* error;
    } const cases[] = {
        { "<html>", "decode local embeddings: " },
        { "null", "decode local embeddings: " },
        { R"({"data":[{"embedding":"no"}]})", "decode local embeddings: " },
        { "{}", "local embeddings returned 0 vectors for 2 inputs" },
        { R"({"data":[{"embedding":[1]},{"embedding":[1],"index":2}]})", "an invalid vector index or empty vector" },
        { R"({"data":[{"embedding":[1]},{"embedding":[1],"index":-1}]})", "an invalid vector index or empty vector" },
        { R"({"data":[{"embedding":[1]},{"embedding":[],"index":1}]})", "an invalid vector index or empty vector" },
        { R"({"data":[{"embedding":[1]},{"embedding":[1]}]})", "local embeddings omitted vector 1" },
    };
    for (auto const& [reply, error] : cases) {
        auto const vectors = provider->Embed(context, { reply, "b" });
        EXPECT_THAT(vectors ? "" : vectors.error().text(), HasSubstr(error)) << reply;
    }
    auto const good = R"({"data":[{"embedding":[2],"index":1},{"embedding":[1,0.5]}]} )";
    EXPECT_THAT(provider->Embed(context, { good, "b" }).value(), ElementsAre(ElementsAre(1, 0.5F), ElementsAre(2)));
    EXPECT_THAT(installedModels.provider().value()->Embed(context, {}).value(), IsEmpty()) << "starts no server";
}

TEST_F(LocalEmbeddingsTest, RequestsDuringARefreshCauseOneMore)
{
    add({ { 1, "a", "" } });
    std::atomic<int> requests = 0;
    Queue<int> arrived(9), answered(9);
    provider->handler = [&](http::Request& request, http::Reply& reply) {
        (void)request.body();
        (void)arrived.push(context, ++requests);
        (void)answered.pop(context);
        reply.send(500, "no");
    };
    embeddings.scheduleLocalEmbeddingRefresh();
    (void)arrived.pop(context);
    for (int i = 0; i < 3; ++i)
        embeddings.scheduleLocalEmbeddingRefresh();
    for (int i = 0; i < 2; ++i)
        (void)answered.push(context, 0);
    EXPECT_THAT(tasks.join(60s), IsEmpty());
    EXPECT_EQ(requests, 2);
    EXPECT_THAT(
        log.take(), ElementsAre(EndsWith("local embeddings HTTP 500: no"), EndsWith("local embeddings HTTP 500: no")));
}

TEST_F(LocalEmbeddingsTest, ASearchWaitsOnlyBrieflyWhileDocumentsAreEmbedded)
{
    add({ { 1, "a", "" }, { 2, "b", "" } });
    ASSERT_EQ(embeddings.refreshLocalEmbeddings(context), 2u);
    run("UPDATE docs SET title = 'long' WHERE id = 2");
    Queue<int> arrived(9), release(9);
    provider->handler = [&](http::Request& request, http::Reply& reply) {
        (void)request.body();
        (void)arrived.push(context, 1);
        (void)release.pop(context);
        reply.send(500, "no");
    };
    SemanticSearch busySearch(
        config, *cache, models, SemanticSearch::Vectors::Own, [&] { return embeddings.isComputing(); });
    embeddings.scheduleLocalEmbeddingRefresh();
    (void)arrived.pop(context);
    auto const start = SteadyClock::now();
    EXPECT_FALSE(busySearch.find(context, 1, { .text = "a", .limit = 9 }));
    EXPECT_LT(SteadyClock::now() - start, searchTimeout);
    release.close();
    EXPECT_THAT(tasks.join(60s), IsEmpty());
    EXPECT_FALSE(embeddings.isComputing());
}

TEST_F(LocalEmbeddingsTest, ASearchWithoutResultsWaitsUntilTheModelIsLoaded)
{
    testing::EnvironmentVariable const engines("LLAMA_DIR", testing::fakeEnginesFolder());
    auto const ready = home / "ready";
    testing::FakeModel const model(home / "e-Embedding.gguf", { .readyWhenFile = ready.string() });
    ASSERT_TRUE(createFile(ready, "", Access::Ordinary));
    add({ { 1, "kettle", "" } });
    LocalEmbeddings indexed(config, *cache, installedModels, tasks, log, clock);
    SemanticSearch installedSearch(config, *cache, installedModels);
    ASSERT_EQ(indexed.refreshLocalEmbeddings(context), 1u);
    installedModels.stopServers();
    ASSERT_TRUE(std::filesystem::remove(ready));

    SemanticQuery query { .text = "kettle", .limit = 9 };
    EXPECT_TRUE(installedSearch.find(context.withTimeout(100ms), 1, query).error().is(Cause::DeadlineExceeded));
    query.documents = { 1 };
    EXPECT_TRUE(installedSearch.find(context, 1, query).error().is(errModelUnavailable)) << "it has a result";
    ASSERT_TRUE(createFile(ready, "", Access::Ordinary));
    query.documents = {};
    EXPECT_EQ(installedSearch.find(context, 1, query).value().rows.size(), 1u);
    EXPECT_EQ(model.starts().size(), 2u) << "the first search was given up, but not its start";
}

TEST_F(LocalEmbeddingsTest, TheRouteSetsTheModel)
{
    EXPECT_EQ(route("GET"), "200 {\"available\":true,\"effective_model\":\"e-Embedding\",\"model\":\"\"}\n");
    EXPECT_EQ(route("POST"), "405 {\"error\":\"GET or PUT only\"}\n");
    EXPECT_THAT(route("PUT", "{"), ::testing::StartsWith("400 {\"error\":\"invalid JSON: "));
    EXPECT_THAT(route("PUT", R"({"model":"disabled"})"),
        ::testing::StartsWith(R"(400 {"error":"model \"disabled\" not installed)"));
    EXPECT_EQ(route("PUT", R"({"model":" "})"), "200 {\"available\":false,\"model\":\"disabled\"}\n");
    EXPECT_EQ(route("GET"), "200 {\"available\":false,\"effective_model\":\"\",\"model\":\"disabled\"}\n");
    LocalEmbeddings disabled(config, *cache, installedModels, tasks, log, clock);
    EXPECT_TRUE(disabled.refreshLocalEmbeddings(context).error().is(errEmbeddingsDisabled));

    add({ { 1, "a", "" } });
    EXPECT_EQ(route("PUT", R"({"model":" chat "})"), "200 {\"available\":true,\"model\":\"chat\"}\n");
    EXPECT_EQ(installedModels.provider().value()->ModelID(), "chat");
    EXPECT_THAT(tasks.join(60s), IsEmpty());
    EXPECT_THAT(stored(), ElementsAre("1 e-Embedding 2 8 2026-03-14T09:00:00Z"));
    EXPECT_THAT(log.take(), ElementsAre("indexed 1 local document embeddings"));
}

} // namespace
} // namespace zelvik::embeddings
