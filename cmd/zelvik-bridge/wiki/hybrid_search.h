// Wiki search: full-text, combined with semantic search if a local embedding model is available.
#pragma once

#include "embeddings/embedding_models.h"
#include "wiki/vector_index.h"
#include "wiki/wiki_queries.h"

namespace zelvik::wiki {

class HybridSearch {
public:
    HybridSearch(DB& cache, WikiQueries const& wiki, embeddings::EmbeddingModels const& models)
        : cache_(cache)
        , wiki_(wiki)
        , models_(models)
        , vectors_(cache)
    {
    }

    // Best first; a limit of 0 or less means 10. The query may use FTS5 syntax; an invalid one is retried as plain
    // words. `question` is the text that the semantic search compares with, by default the query. That search only
    // joins if a ready model server answers soon; its errors are ignored.
    Result<std::vector<docRow>> searchLocalHybrid(
        Context const&, WikiScope, std::string_view query, std::int64_t limit, std::string_view question = {});

private:
    std::vector<localSemanticRow> semanticSearch(
        Context const&, embeddings::localEmbeddingProvider&, DocumentVectors const&, std::string_view question);
    Result<std::optional<docRow>> readSemanticMatch(
        Context const&, std::uint64_t tenant, std::string const& model, std::int64_t id);

    DB& cache_;
    WikiQueries const& wiki_;
    embeddings::EmbeddingModels const& models_;
    VectorIndex vectors_;
};

struct ranked {
    std::int64_t doc = 0;
    double score = 0;
    bool matches = false; // found by the full-text query
};

// Merges both rankings and returns the best `limit` documents. The full-text ranking has more weight.
std::vector<ranked> fuseLocalRanks(
    std::vector<std::int64_t> const& fullText, std::vector<localSemanticRow> const& semantic, std::int64_t limit);

} // namespace zelvik::wiki
