// Document vectors for the search by meaning: the choice of model, the background refresh, and their route.
#pragma once

#include "embeddings/embedding_routes.h"

namespace zelvik::embeddings {

class Embeddings {
public:
    Embeddings(ConfigStore& config, DB& cache, llmserver::LocalModels& localModels, SemanticSearch::Vectors vectors,
        Tasks& tasks, Log& log)
        : models(config, localModels)
        , index(config, cache, models, tasks, log)
        , search(config, cache, models, vectors, [this] { return index.isComputing(); })
        , routes_(config, models, index, search)
    {
    }

    void registerRoutes(api::RouteTable& routes) { routes_.registerRoutes(routes); }

    // After each sync. The vectors are kept about as long as the model's server, which also stops when it is not used.
    void onDocumentsSynced()
    {
        search.releaseIfUnused();
        index.scheduleLocalEmbeddingRefresh();
    }

    // Builds the index with the model that was just installed, also if embeddings had been disabled.
    void onModelInstalled()
    {
        index.disable(false);
        index.scheduleLocalEmbeddingRefresh();
    }

    EmbeddingModels models;
    LocalEmbeddings index;
    SemanticSearch search;

private:
    EmbeddingRoutes routes_;
};

} // namespace zelvik::embeddings
