// Keeps a vector of every document in the cache, made by the local embedding model.
#pragma once

#include "base/clock.h"
#include "base/tasks.h"
#include "core/cache_schema.h"
#include "embeddings/embedding_models.h"

#include <atomic>
#include <mutex>

namespace zelvik::embeddings {

class LocalEmbeddings {
public:
    // Refreshes run among the given tasks.
    LocalEmbeddings(ConfigStore const& config, DB& cache, EmbeddingModels const& models, Tasks& tasks, Log& log,
        Clock const& clock = systemClock())
        : config_(config)
        , cache_(cache)
        , models_(models)
        , tasks_(tasks)
        , log_(log)
        , clock_(clock)
    {
    }

    // Embeds the documents that are new or have changed, and gives their number. What was stored before a failure
    // stays.
    Result<std::size_t> refreshLocalEmbeddings(Context const&);

    // Does that in the background and returns at once. Whatever is asked for during a run leads to one more run.
    void scheduleLocalEmbeddingRefresh();

    // While disabled, a refresh ends after the batch that it is at.
    void disable(bool disabled) { embeddingDisabled_ = disabled; }

private:
    struct Pending;
    Result<std::vector<Pending>> findChanged(Context const&, std::uint64_t tenant, std::string const& model) const;
    Result<> store(Context const&, std::uint64_t tenant, std::string const& model, std::span<Pending const> documents,
        std::vector<EmbeddingVector> const& vectors);
    void runRefresh(Context const&);
    bool runAgain();

    ConfigStore const& config_;
    DB& cache_;
    EmbeddingModels const& models_;
    Tasks& tasks_;
    Log& log_;
    Clock const& clock_;
    std::atomic<bool> embeddingDisabled_ = false;

    std::mutex embeddingRefreshMu_; // guards what follows
    bool embeddingRefreshRunning_ = false;
    bool embeddingRefreshPending_ = false;
};

// What of a document is embedded: title, summary and text, cut to 16,000 characters.
std::string localEmbeddingText(std::string_view title, std::string_view summary, std::string_view bodyText);

} // namespace zelvik::embeddings
