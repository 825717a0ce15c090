// The vectors of a tenant's documents, ready to be compared. Reading them from the file takes several times as long as
// comparing them, so they stay in memory until the cache changes.
#pragma once

#include "embeddings/embedding_provider.h"
#include "wiki/wiki_queries.h"

#include <mutex>
#include <span>
#include <vector>

namespace zelvik::wiki {

struct localSemanticRow {
    std::int64_t doc = 0;
    double score = 0;
};

class DocumentVectors {
public:
    // As they are stored. A vector that is damaged is left out.
    void add(std::int64_t doc, std::string_view bytes, std::int64_t dimensions);

    bool empty() const { return entries_.empty(); }

    // The documents that are somewhat like the query, best first.
    std::vector<localSemanticRow> localSemanticRows(std::span<float const> query) const;

private:
    struct Entry {
        std::int64_t doc = 0;
        std::size_t start = 0; // among the numbers
        std::size_t dimensions = 0;
        double length = 0; // as a vector's, not a list's
    };
    std::vector<Entry> entries_;
    embeddings::EmbeddingVector numbers_; // of all vectors, one after another
};

class VectorIndex {
public:
    explicit VectorIndex(DB& cache)
        : cache_(cache)
    {
    }

    // Of the documents that aren't archived, as the cache stands now.
    Result<std::shared_ptr<DocumentVectors const>> read(Context const&, WikiScope, std::string const& model);

private:
    struct Kept {
        std::int64_t version = 0;
        WikiScope scope;
        std::string model;
        std::shared_ptr<DocumentVectors const> vectors;
    };

    DB& cache_;
    std::mutex mutex_; // guards kept_
    Kept kept_;
};

} // namespace zelvik::wiki
