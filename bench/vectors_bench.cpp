#include "base/log.h"
#include "benchmarks.h"
#include "embeddings/local_embeddings.h"
#include "embeddings/semantic_search.h"
#include "fake_embedding_model.h"
#include "figures.h"
#include "programs.h"
#include "testing/temporary_home.h"

namespace zelvik::bench {

namespace {

constexpr int documents = 50'000;
constexpr int dimensions = 1024;
constexpr int repetitions = 20;
constexpr std::uint64_t tenant = 1;

Result<> fill(DB& cache)
{
    return cache.write(Context::background(), [&](sqlite::Connection& connection) -> Result<> {
        for (int id = 1; id <= documents; ++id)
            TRY(connection.run("INSERT INTO docs (id, tenant_id, title, body_text, updated_at, cached_at) "
                               "VALUES (?, ?, ?, 'text', ?, '')",
                id, tenant, fmt::format("Document {}", id), fmt::format("2026-{:05}", id)));
        return {};
    });
}

// What any program does to the cache between two searches, such as a chat that is being answered.
Result<> writeSomething(DB& cache)
{
    return cache.write(Context::background(), [](sqlite::Connection& connection) -> Result<> {
        TRY(connection.run("INSERT OR REPLACE INTO sync_state (resource, last_synced_at) VALUES ('docs', random())"));
        return {};
    });
}

Result<> measureVectors()
{
    auto const context = Context::background();
    testing::TemporaryHome const home;
    ConfigStore const config(home / "config.json", { .tenant_id = tenant, .local_data_dir = home.path().string() });
    auto const cache = TRY(OpenDB(config.DBPath()));
    TRY(fill(*cache));
    Tasks tasks(context, silentLog());
    llmserver::LocalModels localModels(config, tasks, silentLog());
    embeddings::EmbeddingModels const models(config, localModels, std::make_shared<FakeEmbeddingModel>(dimensions));
    embeddings::LocalEmbeddings index(config, *cache, models, tasks, silentLog());
    if (TRY(index.refreshLocalEmbeddings(context)) != documents)
        return fail("not all documents got a vector");

    std::vector<double> refreshes, searches;
    embeddings::SemanticSearch search(config, *cache, models);
    auto const before = memoryOf("self", "VmRSS");
    constexpr int attempts = 10; // a slow disk needs several to read all vectors
    for (int i = 0; i < attempts && !search.find(context, tenant, { .text = "first", .limit = 10 });)
        ++i;
    auto const memory = (memoryOf("self", "VmRSS") - before) / 1024;
    for (int i = 0; i < repetitions; ++i) {
        TRY(writeSomething(*cache));
        std::optional<Result<std::size_t>> refreshed;
        refreshes.push_back(timed([&] { refreshed = index.refreshLocalEmbeddings(context); }));
        if (TRY(*std::move(refreshed)) != 0)
            return fail("an unchanged document got a new vector");
        std::optional<Result<embeddings::SemanticMatches>> found;
        searches.push_back(timed([&] { found = search.find(context, tenant, { .text = "text", .limit = 10 }); }));
        if (TRY(*std::move(found)).rows.size() != 10)
            return fail("the search has found too little");
    }
    print({ "Looking for changes in 50,000 embedded documents", formatTime(median(refreshes)), "", "", "100 ms",
        median(refreshes) <= 100 });
    print({ "Search by meaning in 50,000 documents", formatTime(median(searches)), "", "", "150 ms",
        median(searches) <= 150 });
    print({ "Memory for their vectors, in the daemon only", fmt::format("{:.0f} MB", memory), "", "", "250 MB",
        memory <= 250 });
    return {};
}

Benchmark const benchmark("vectors", measureVectors);

} // namespace

} // namespace zelvik::bench
