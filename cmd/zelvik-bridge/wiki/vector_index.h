// An in-memory index of a tenant's document vectors. Reading them takes several times as long as comparing them, so
// they are kept until the database changes.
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
    // Adds a vector in its stored format. A corrupt one is skipped.
    void add(std::int64_t doc, std::string_view bytes, std::int64_t dimensions);

    bool empty() const { return entries_.empty(); }

    // The documents whose cosine similarity to the query reaches the minimum score, best first.
    std::vector<localSemanticRow> localSemanticRows(std::span<float const> query) const;

private:
    struct Entry {
        std::int64_t doc = 0;
        std::size_t start = 0; // index into numbers_
        std::size_t dimensions = 0;
        double norm = 0;
    };
    std::vector<Entry> entries_;
    embeddings::EmbeddingVector numbers_; // all vectors, concatenated
};

class VectorIndex {
public:
    explicit VectorIndex(DB& cache)
        : cache_(cache)
    {
    }

    // The current vectors of the documents that aren't archived.
    Result<std::shared_ptr<DocumentVectors const>> read(Context const&, WikiScope, std::string const& model);

private:
    struct Cached {
        std::int64_t version = 0;
        WikiScope scope;
        std::string model;
        std::shared_ptr<DocumentVectors const> vectors;
    };

    DB& cache_;
    std::mutex mutex_; // guards cached_
    Cached cached_;
};

} // namespace zelvik::wiki
