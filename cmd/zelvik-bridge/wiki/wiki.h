// The wiki on this computer, put together: what of this folder the hub needs to know.
#pragma once

#include "wiki/cloud_sync.h"
#include "wiki/edit_tools.h"
#include "wiki/embedding_routes.h"
#include "wiki/hybrid_search.h"
#include "wiki/local_embeddings.h"
#include "wiki/sync_routes.h"
#include "wiki/synced_tools.h"
#include "wiki/web_tools.h"
#include "wiki/wiki_tools.h"
#include "wiki/write_tools.h"

namespace zelvik {

class Wiki {
public:
    // A computer without local models has null.
    Wiki(ConfigStore& config, DB& cache, LocalModels* localModels, Tasks& tasks, Log& log)
        : queries_(cache)
        , models_(config, localModels)
        , search_(cache, queries_, models_)
        , embeddings_(config, cache, models_, tasks, log)
        , sync_(config, cache, log, { .onDocuments = [this] { embeddings_.scheduleLocalEmbeddingRefresh(); } })
        , embeddingRoutes_(config, models_, embeddings_)
        , syncRoutes_(sync_, tasks)
        , readTools(config, queries_, search_)
        , writeTools(config, cache)
        , syncedTools(config, cache)
        , webTools(config)
    {
    }

    void runSyncLoop(Context const& context) { sync_.runSyncLoop(context); }

    void registerRoutes(http::routeMux& routes)
    {
        embeddingRoutes_.registerRoutes(routes);
        syncRoutes_.registerRoutes(routes);
    }

private:
    WikiQueries queries_;
    EmbeddingModels models_;
    HybridSearch search_;
    LocalEmbeddings embeddings_;
    CloudSync sync_;
    EmbeddingRoutes embeddingRoutes_;
    SyncRoutes syncRoutes_;

public:
    WikiTools readTools;
    WriteTools writeTools;
    SyncedTools syncedTools;
    WebTools webTools;
    EditTools editTools;
};

} // namespace zelvik
