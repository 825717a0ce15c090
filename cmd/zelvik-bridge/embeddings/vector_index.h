// The vectors of a tenant's documents in memory. Reading them takes several times as long as comparing them, so they
// are kept, and only what has changed since is read.
#pragma once

#include "core/cache_schema.h"
#include "embeddings/embedding_provider.h"

#include <mutex>
#include <optional>
#include <span>
#include <unordered_map>

namespace zelvik::embeddings {

struct DocumentVector {
    EmbeddingVector numbers;
    double norm = 0;

    // From the stored format. Null if it is damaged.
    static std::shared_ptr<DocumentVector const> decode(std::string_view bytes, std::int64_t dimensions);
};

struct localSemanticRow {
    std::int64_t doc = 0;
    double score = 0;
};

// Immutable, so that searches share it while newer vectors are read.
struct DocumentVectors {
    struct Entry {
        std::int64_t doc = 0;
        std::int64_t space = 0; // 0 for none
        std::shared_ptr<DocumentVector const> vector;
    };
    std::vector<Entry> entries;

    // The documents whose cosine similarity to the query reaches the minimum score, best first. A space of 0 or less
    // means all.
    std::vector<localSemanticRow> localSemanticRows(std::span<float const> query, std::int64_t space = 0) const;
};

class VectorIndex {
public:
    explicit VectorIndex(DB& cache)
        : cache_(cache)
    {
    }

    // The current vectors of the documents that aren't archived; none while those of another model file are stored. If
    // the context ends, the next call goes on from there.
    Result<std::shared_ptr<DocumentVectors const>> read(
        Context const&, std::uint64_t tenant, localEmbeddingProvider const& model);

    // Frees the memory if there was no search since the last call.
    void releaseIfUnused();

private:
    void release();
    Result<> readVectors(Context const&);
    Result<DocumentVectors> readDocuments(Context const&) const;

    DB& cache_;
    std::mutex mutex_; // guards the fields below; held while reading, so that concurrent searches read only once
    std::uint64_t tenant_ = 0;
    std::string model_;
    std::string file_;
    std::int64_t lastRow_ = 0; // of the table, among those that were read
    std::unordered_map<std::int64_t, std::shared_ptr<DocumentVector const>> vectors_; // by document
    std::int64_t version_ = 0; // of the cache, when `current_` was read
    std::shared_ptr<DocumentVectors const> current_;
    bool wasUsed_ = false; // since the last releaseIfUnused()
};

} // namespace zelvik::embeddings
