/*
 * Fills a database with 10,000 generated documents and times searching and listing them. Keyword
 * search goes through the bridge process and is compared with a direct query on the same file;
 * hybrid search runs in this process with and without an embedding model; the list is timed before
 * and after it gets an index. The order of these parts matters because they share the database:
 * vectors are added for the second, and the last enlarges the documents. The sample text has a
 * fixed seed, so the data is the same each time.
 */
#include "base/text.h"
#include "benchmarks.h"
#include "embeddings/embedding_vector.h"
#include "fake_embedding_model.h"
#include "figures.h"
#include "programs.h"
#include "testing/temporary_home.h"
#include "wiki/document_writer.h"
#include "wiki/wiki_tools.h"

#include <sqlite3.h>

namespace zelvik::bench {

namespace {

constexpr int documents = 10'000;
constexpr int documentSize = 4 << 10;
constexpr int dimensions = 384;
constexpr int queries = 200;
// The configuration, the documents, the vectors and the direct query must all use this same
// tenant, or a search would not find the rows.
constexpr std::uint64_t tenant = 1;

Result<> fill(DB& cache)
{
    SampleText sample;
    return cache.write(Context::background(), [&](sqlite::Connection& connection) -> Result<> {
        for (std::uint64_t id = 1; id <= documents; ++id) {
            // The sizes are in bytes: words are added until a title has about 40 of them and a
            // body about 4,096.
            wiki::remoteDoc const document {
                .ID = id, .Title = sample.words(40), .Body = sample.words(documentSize), .UpdatedAt = "2026-03-14"
            };
            TRY(wiki::upsertDoc(connection, tenant, document, "2026-03-14"));
        }
        return {};
    });
}

Result<> addVectors(DB& cache)
{
    SampleText sample;
    FakeEmbeddingModel const model(dimensions);
    return cache.write(Context::background(), [&](sqlite::Connection& connection) -> Result<> {
        // The same ids as in fill(), so that each document gets one vector.
        for (std::uint64_t id = 1; id <= documents; ++id) {
            auto const vector = TRY(embeddings::encodeLocalVector(sampleVector(sample, dimensions)));
            // Stored with the id and dimensions of the same fake model that measureHybridSearch()
            // later gives to the search.
            TRY(connection.run("INSERT INTO embeddings (tenant_id, doc_id, model, dimensions, vector, content_hash, "
                               "created_at) VALUES (?, ?, ?, ?, ?, '', '')",
                tenant, id, model.ModelID(), dimensions, sqlite::Blob { vector }));
        }
        return {};
    });
}

// The baseline: a direct FTS5 query through the SQLite C API.
class BareSearch {
public:
    // Prepares the statement once, so that the time of titles() doesn't include parsing the SQL.
    explicit BareSearch(std::string const& path)
    {
        sqlite3_open_v2(path.c_str(), &handle_, SQLITE_OPEN_READONLY, nullptr);
        // The weights make a match in the first column count a thousand times as much as in the
        // others. titles() doesn't read the snippet, but SQLite still has to make it, so the
        // baseline includes that work.
        sqlite3_prepare_v2(handle_,
            "SELECT docs.id, docs.title, snippet(docs_fts, 1, '[', ']', '...', 16), docs.doc_space_id, docs.updated_at "
            "FROM docs_fts JOIN docs ON docs.id = docs_fts.rowid WHERE docs_fts MATCH ? AND docs.tenant_id = ? "
            "AND rank MATCH 'bm25(1000, 1, 1)' ORDER BY rank LIMIT 10",
            -1, &search_, nullptr);
    }
    // A copy would finalize the same statement and close the same handle twice.
    BareSearch(BareSearch const&) = delete;
    ~BareSearch()
    {
        // The statement goes first, as sqlite3_close refuses to close a connection that still has
        // one.
        sqlite3_finalize(search_);
        sqlite3_close(handle_);
    }

    std::vector<std::string> titles(std::string const& query)
    {
        // SQLite doesn't copy the text. The query outlives the steps below, and the next call
        // binds a new one before it steps.
        sqlite3_bind_text(search_, 1, query.data(), static_cast<int>(query.size()), SQLITE_STATIC);
        sqlite3_bind_int64(search_, 2, tenant);
        std::vector<std::string> titles;
        while (sqlite3_step(search_) == SQLITE_ROW)
            titles.emplace_back(reinterpret_cast<char const*>(sqlite3_column_text(search_, 1)));
        // A statement must be reset before values can be bound to it again for the next query.
        sqlite3_reset(search_);
        return titles;
    }

private:
    sqlite3* handle_ = nullptr;
    sqlite3_stmt* search_ = nullptr;
};

std::vector<std::string> sampleQueries()
{
    SampleText sample;
    std::vector<std::string> all;
    while (all.size() < queries)
        all.push_back(SampleText::word(sample.rank(30, 1000)) + " " + SampleText::word(sample.rank(30, 1000)));
    return all;
}

// Keyword search through the bridge process, compared with the direct query.
Result<> measureKeywordSearch(Path const& home, std::string const& cachePath)
{
    // The bridge reads the configuration and the database on its own, so both files must exist by
    // now.
    auto const client = TRY(McpClient::start(bridge(home, { "--config", (home / "config.json").string() })));
    TRY(client->initialize());
    BareSearch bare(cachePath);
    std::vector<double> ours, theirs;
    for (auto const& query : sampleQueries()) {
        std::vector<std::string> titles;
        theirs.push_back(timed([&] { titles = bare.titles(query); }));
        Result<std::string> reply;
        // The query needs no escaping, as sample words consist of lowercase letters.
        auto const parameters = fmt::format(R"({{"name":"zelvik_search","arguments":{{"query":"{}"}}}})", query);
        // Includes the way through both pipes and the JSON, which the direct query doesn't have.
        ours.push_back(timed([&] { reply = client->request("tools/call", parameters); }));
        auto const text = TRY(std::move(reply));
        // Each title from the direct query must be in the reply, so that a fast but incomplete
        // search fails. The order isn't compared.
        for (auto const& title : titles) {
            if (text.find(title) == std::string::npos)
                return fail("{} isn't found by {}: {}", title, query, text);
        }
    }
    // A median of 2 ms for the direct query allows 2.7 ms.
    auto const limit = 1.3 * median(theirs) + 0.1;
    print({ "zelvik_search in 10,000 documents", formatTime(median(ours)), formatTime(median(theirs)),
        "the bare FTS5 query", fmt::format("1.3 x + 0.1 = {}", formatTime(limit)), median(ours) <= limit });
    return {};
}

// The search tool with and without an embedding model.
Result<> measureHybridSearch(ConfigStore const& config, DB& cache)
{
    TRY(addVectors(cache));
    wiki::WikiQueries const wiki(cache);
    Tasks tasks(Context::background(), silentLog());
    llmserver::LocalModels localModels(config, tasks, silentLog());
    embeddings::EmbeddingModels const none(config, localModels);
    embeddings::EmbeddingModels const models(config, localModels, std::make_shared<FakeEmbeddingModel>(dimensions));
    embeddings::SemanticSearch noVectors(config, cache, none);
    embeddings::SemanticSearch vectors(config, cache, models);
    // Both searches use the same database, vectors included, and differ only in whether there is a
    // model to embed the query.
    wiki::HybridSearch keywordSearch(cache, wiki, noVectors);
    wiki::HybridSearch hybridSearch(cache, wiki, vectors);
    wiki::WikiTools plain(config, wiki, keywordSearch);
    wiki::WikiTools hybrid(config, wiki, hybridSearch);

    std::vector<double> with, without;
    for (auto const& query : sampleQueries()) {
        // Both tools get each query in turn, so that they are compared on the same work.
        for (auto const& [tool, times] : { std::pair(&plain, &without), std::pair(&hybrid, &with) }) {
            std::optional<Result<mcp::mcpResult>> result;
            times->push_back(timed([&] {
                result = tool->call(Context::background(), "zelvik_search", { { "query", query } });
            }));
            TRY(*std::move(result));
        }
    }
    auto const more = median(with) - median(without);
    print({ "zelvik_search with 10,000 vectors", formatTime(median(with)), formatTime(median(without)),
        "without vectors", fmt::format("5 ms more, is {}", formatTime(more)), more <= 5 });
    return {};
}

// Documents with pictures, as the list is slow only if it reads what it doesn't show.
Result<> measureList(ConfigStore const& config, DB& cache)
{
    auto const context = Context::background();
    auto const addPictures = [](sqlite::Connection& connection) {
        // 10,000 zero bytes become 20,000 hex digits. With the 4 KB of text that is about 24 KB
        // per document, or 240 MB in all.
        return connection.script("UPDATE docs SET body = body || hex(zeroblob(10000)), created_at = updated_at");
    };
    TRY(cache.write(context, addPictures));
    wiki::WikiQueries const wiki(cache);
    auto const measure = [&]() -> Result<double> {
        std::vector<double> times;
        for (int round = 0; round < 5; ++round) {
            Result<wiki::DocumentList> list;
            times.push_back(timed([&] { list = wiki.listDocuments(context, config.snapshot().tenant_id, {}); }));
            // Checked after the timing, so that a list that misses documents can't pass as a fast
            // one.
            if (TRY(list).total != documents)
                return fail("only {} documents are listed", list->total);
        }
        return median(times);
    };
    auto const without = TRY(measure());
    // The index stays in the database, so the time without it has to be taken before.
    TRY(indexDocumentLists(context, cache));
    auto const with = TRY(measure());
    print({ "zelvik_list_documents in 240 MB", formatTime(with), formatTime(without), "without an index", "10 ms",
        with <= 10 });
    return {};
}

Result<> measureSearch()
{
    testing::TemporaryHome const home;
    ConfigStore config(home / "config.json", { .tenant_id = tenant, .local_data_dir = home.path().string() });
    TRY(config.change([](Config&) {})); // creates the file
    auto const path = config.DBPath();
    auto const cache = TRY(OpenDB(path));
    TRY(fill(*cache));
    TRY(measureKeywordSearch(home.path(), path.string()));
    TRY(measureHybridSearch(config, *cache));
    return measureList(config, *cache);
}

Benchmark const benchmark("search", measureSearch);

} // namespace

} // namespace zelvik::bench
