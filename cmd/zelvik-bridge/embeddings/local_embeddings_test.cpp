#include "embeddings/local_embeddings.h"

#include "base/queue.h"
#include "embeddings/embedding_routes.h"
#include "net/http_server.h"
#include "testing/recorded_log.h"
#include "testing/test_clock.h"
#include "wiki/test_wiki.h"

#include <gmock/gmock.h>
#include <thread>

namespace zelvik::embeddings {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

// A vector for each text that begins with its length. Which text it is for, only its index tells.
void answerWithLengths(http::Request& request, http::Reply& reply)
{
    json::Array data;
    auto const body = http::readJSON(request).value();
    for (auto const& text : *body.find("input")->array()) {
        data.push_back(json::Object {
            { "index", data.size() }, { "embedding", json::Array { static_cast<double>(text.text()->size()), 0.5 } } });
    }
    std::ranges::reverse(data);
    http::writeJSON(reply, 200, json::Object { { "object", "list" }, { "data", data } });
}

// Two installed models. Their server answers on loopback, as the real one does.
class TestModels final : public llmserver::LocalModels {
public:
    TestModels()
        : server_(http::Server::listen(
            0, [this](auto& request, auto& reply) { answer(request, reply); }, silentLog())
                      .value())
        , serving_([this] { (void)server_->serve(); })
    {
    }
    ~TestModels() override { server_->shutdown(0s); }

    Result<std::vector<llmserver::Installed>> ListInstalled() override { return all_; }
    Result<llmserver::Installed> findInstalledModel(std::string_view id) override
    {
        auto const model = std::ranges::find(all_, id, &llmserver::Installed::ID);
        if (model == all_.end())
            return fail("model \"{}\" not installed", id);
        return *model;
    }
    Result<llmserver::Endpoint> ensureRunning(
        Context const&, llmserver::Installed const&, std::string_view mode) override
    {
        if (mode != "embedding" || broken)
            return fail("no binary");
        return llmserver::Endpoint { fmt::format("http://127.0.0.1:{}/", server_->port()) };
    }
    void Touch(std::string_view id) override { touched = id; }
    void StopEmbedding() override { ++stops; }

    http::Handler answer = answerWithLengths; // a test sets it before the first request
    bool broken = false;
    std::string touched;
    int stops = 0;

private:
    std::vector<llmserver::Installed> const all_ { { "chat" }, { "e-Embedding" } };
    std::unique_ptr<http::Server> const server_;
    std::jthread const serving_;
};

class LocalEmbeddingsTest : public testing::TestWiki {
protected:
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
    TestModels installed;
    EmbeddingModels models { config, &installed };
    Cancellation running { context };
    Tasks tasks { running.context(), log };
    LocalEmbeddings embeddings { config, *cache, models, tasks, log, clock };
    EmbeddingRoutes embeddingRoutes { config, models, embeddings };
    api::RouteTable routes = [this] {
        api::RouteTable all;
        embeddingRoutes.registerRoutes(all);
        return all;
    }();
};

TEST(EmbeddingText, HoldsWhatADocumentSays)
{
    EXPECT_EQ(localEmbeddingText(" Title ", "", "\nbody\n"), "Title\n\nbody");
    EXPECT_EQ(localEmbeddingText(" ", "", ""), "");
    std::string const most(16'000, 'x');
    EXPECT_EQ(localEmbeddingText("", "", most), most);
    EXPECT_EQ(localEmbeddingText("", most + "é", ""), most.substr(3) + "...");
}

TEST_F(LocalEmbeddingsTest, EmbedsWhatIsNewOrHasChanged)
{
    for (std::int64_t id = 1; id <= 17; ++id)
        add({ { id, "a", "" } });
    add({ { 20, "", "" }, { 21, "archived", "", { .archived = true } }, { 22, "of others", "", { .tenant = 2 } } });
    EXPECT_EQ(embeddings.refreshLocalEmbeddings(context), 17u);
    EXPECT_EQ(installed.touched, "e-Embedding");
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

TEST_F(LocalEmbeddingsTest, KeepsTheBatchesBeforeAFailure)
{
    for (std::int64_t id = 1; id <= 20; ++id)
        add({ { id, "a", "" } });
    std::atomic<int> requests = 0;
    installed.answer = [&](http::Request& request, http::Reply& reply) {
        switch (++requests) {
        case 1:
            return answerWithLengths(request, reply);
        case 2:
            return reply.send(503, " busy\n");
        default:
            reply.send(200,
                R"({"data":[{"embedding":[1]},{"embedding":[1],"index":1},{"embedding":[1e300],"index":2},)"
                R"({"embedding":[1],"index":3}]})");
        }
    };
    EXPECT_EQ(embeddings.refreshLocalEmbeddings(context).error().text(), "local embeddings HTTP 503: busy");
    EXPECT_THAT(stored(), ::testing::SizeIs(16));
    EXPECT_EQ(embeddings.refreshLocalEmbeddings(context).error().text(),
        "encode embedding for document 19: embedding vector contains a non-finite value");
    EXPECT_THAT(stored(), ::testing::SizeIs(16)) << "a batch is stored whole or not at all";

    installed.broken = true;
    EXPECT_EQ(embeddings.refreshLocalEmbeddings(context).error().text(), "start local embedding model: no binary");
}

TEST_F(LocalEmbeddingsTest, StopsBetweenBatchesWhenDisabled)
{
    for (std::int64_t id = 1; id <= 17; ++id)
        add({ { id, "a", "" } });
    installed.answer = [&](http::Request& request, http::Reply& reply) {
        embeddings.disable(true);
        answerWithLengths(request, reply);
    };
    EXPECT_EQ(embeddings.refreshLocalEmbeddings(context), 16u);
}

TEST_F(LocalEmbeddingsTest, TrustsNoReplyOfTheModelServer)
{
    // The first text is the reply to send.
    installed.answer = [&](http::Request& request, http::Reply& reply) {
        EXPECT_EQ(request.path, "/v1/embeddings");
        auto const body = http::readJSON(request).value();
        EXPECT_EQ(body.textAt("model"), "e-Embedding");
        EXPECT_EQ(*body.find("input")->array()->at(1).text(), "b");
        reply.send(200, *body.find("input")->array()->at(0).text());
    };
    auto const provider = models.provider().value();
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
    EXPECT_THAT(provider->Embed(context, {}).value(), IsEmpty());
}

TEST_F(LocalEmbeddingsTest, RunsOnceMoreForAllThatIsAskedMeanwhile)
{
    add({ { 1, "a", "" } });
    std::atomic<int> requests = 0;
    Queue<int> arrived(9), answered(9);
    installed.answer = [&](http::Request& request, http::Reply& reply) {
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
    EXPECT_THAT(tasks.join(10s), IsEmpty());
    EXPECT_EQ(requests, 2);
    EXPECT_THAT(log.take(),
        ElementsAre(
            "local embeddings: local embeddings HTTP 500: no", "local embeddings: local embeddings HTTP 500: no"));
}

TEST_F(LocalEmbeddingsTest, ChoosesTheModelThroughTheRoute)
{
    EXPECT_EQ(route("GET"), "200 {\"available\":true,\"effective_model\":\"e-Embedding\",\"model\":\"\"}\n");
    EXPECT_EQ(route("POST"), "405 {\"error\":\"GET or PUT only\"}\n");
    EXPECT_THAT(route("PUT", "{"), ::testing::StartsWith("400 {\"error\":\"invalid JSON: "));
    EXPECT_EQ(route("PUT", R"({"model":"disabled"})"), "400 {\"error\":\"model \\\"disabled\\\" not installed\"}\n");
    EXPECT_EQ(route("PUT", R"({"model":" "})"), "200 {\"available\":false,\"model\":\"disabled\"}\n");
    EXPECT_EQ(installed.stops, 1);
    EXPECT_EQ(route("GET"), "200 {\"available\":false,\"effective_model\":\"\",\"model\":\"disabled\"}\n");
    embeddings.scheduleLocalEmbeddingRefresh();

    add({ { 1, "a", "" } });
    EXPECT_EQ(route("PUT", R"({"model":" chat "})"), "200 {\"available\":true,\"model\":\"chat\"}\n");
    EXPECT_THAT(tasks.join(10s), IsEmpty());
    EXPECT_THAT(stored(), ElementsAre("1 chat 2 8 2026-03-14T09:00:00Z"));
    EXPECT_THAT(log.take(), ElementsAre("indexed 1 local document embeddings"));

    EmbeddingModels const none(config, nullptr);
    EXPECT_EQ(none.provider().error().text(), "no local embedding model installed");
}

} // namespace
} // namespace zelvik::embeddings
