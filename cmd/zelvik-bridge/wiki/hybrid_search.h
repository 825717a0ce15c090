// Wiki search: full-text, combined with semantic search if a local embedding model is available.
#pragma once

#include "embeddings/semantic_search.h"
#include "wiki/wiki_queries.h"

namespace zelvik::wiki {

class HybridSearch {
public:
    HybridSearch(DB& cache, WikiQueries const& wiki, embeddings::SemanticSearch& semanticSearch)
        : cache_(cache)
        , wiki_(wiki)
        , semanticSearch_(semanticSearch)
    {
    }

    // Best first; a limit of 0 or less means 10. The query may use FTS5 syntax; an invalid one is retried as plain
    // words. `question` is the text that the semantic search compares with, by default the query; an empty one leaves
    // that search out. It only joins if the model's server answers soon; its errors are ignored.
    Result<std::vector<docRow>> searchLocalHybrid(Context const&, WikiScope, std::string_view query, std::int64_t limit,
        std::optional<std::string> const& question = {});

private:
    Result<std::optional<docRow>> readSemanticMatch(
        Context const&, std::uint64_t tenant, std::string const& model, std::int64_t id);

    DB& cache_;
    WikiQueries const& wiki_;
    embeddings::SemanticSearch& semanticSearch_;
};

struct ranked {
    std::int64_t doc = 0;
    double score = 0;
    bool matches = false; // found by the full-text query
};

// Merges both rankings and returns the best `limit` documents. The full-text ranking has more weight.
std::vector<ranked> fuseLocalRanks(std::vector<std::int64_t> const& fullText,
    std::vector<embeddings::SemanticMatch> const& semantic, std::int64_t limit);

} // namespace zelvik::wiki
