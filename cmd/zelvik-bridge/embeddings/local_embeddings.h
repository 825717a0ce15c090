// Keeps the embeddings of the cached documents up to date.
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

    // Embeds new and changed documents and returns their number. A document that the model fails on is skipped until
    // the next refresh. What was embedded before an error is kept.
    Result<std::size_t> refreshLocalEmbeddings(Context const&);

    // Starts a refresh in the background. Any number of calls during a refresh cause exactly one more.
    void scheduleLocalEmbeddingRefresh();

    // Whether a background refresh keeps the model's server busy, which can take many seconds for one document.
    bool isComputing() const { return isComputing_; }

    // While disabled, a running refresh ends after its current request, as it does when another model or account is
    // chosen.
    void disable(bool disabled) { embeddingDisabled_ = disabled; }

private:
    struct Pending;
    struct Target; // whose documents, and for which model
    Result<std::vector<std::int64_t>> listUnchecked(Context const&, Target const&) const;
    Result<std::vector<Pending>> findChanged(Context const&, Target const&, std::span<std::int64_t const> documents);
    Result<> store(Context const&, Target const&, std::span<Pending const>);
    static std::size_t countForOneRequest(std::span<Pending const>);
    Result<> embed(Context const&, localEmbeddingProvider&, std::span<Pending>);
    void runRefresh(Context const&);
    bool runAgain();

    ConfigStore const& config_;
    DB& cache_;
    EmbeddingModels const& models_;
    Tasks& tasks_;
    Log& log_;
    Clock const& clock_;
    std::atomic<bool> embeddingDisabled_ = false;
    std::atomic<bool> isComputing_ = false;

    std::mutex embeddingRefreshMu_; // guards the fields below
    bool embeddingRefreshRunning_ = false;
    bool embeddingRefreshPending_ = false;
};

// The text that is embedded for a document: title, summary and text, cut to 16,000 characters.
std::string localEmbeddingText(std::string_view title, std::string_view summary, std::string_view bodyText);

} // namespace zelvik::embeddings
