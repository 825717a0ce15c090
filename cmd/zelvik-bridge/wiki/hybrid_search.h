// The one search of the wiki: by words, and by meaning when there is a local model for it.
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

    // Best first; 10 rows when the limit is 0 or less. The query may use the full-text index's own language; a text
    // that isn't valid there is searched for by its words. The search by meaning never fails: at worst it adds nothing.
    Result<std::vector<docRow>> searchLocalHybrid(
        Context const&, WikiScope, std::string_view query, std::int64_t limit);

private:
    std::vector<localSemanticRow> searchByMeaning(
        Context const&, embeddings::localEmbeddingProvider&, DocumentVectors const&, std::string_view query);
    Result<std::optional<docRow>> readSimilar(
        Context const&, std::uint64_t tenant, std::string const& model, std::int64_t id);

    DB& cache_;
    WikiQueries const& wiki_;
    embeddings::EmbeddingModels const& models_;
    VectorIndex vectors_;
};

struct ranked {
    std::int64_t doc = 0;
    double score = 0;
    bool matches = false; // the full-text query
};

// The first documents of both rankings together, at most as many as the limit. The full-text ranking weighs more.
std::vector<ranked> fuseLocalRanks(
    std::vector<std::int64_t> const& fullText, std::vector<localSemanticRow> const& semantic, std::int64_t limit);

} // namespace zelvik::wiki
