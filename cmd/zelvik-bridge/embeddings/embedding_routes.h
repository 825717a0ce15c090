// The routes that read and set the embedding model, and search by meaning for stdio bridges.
#pragma once

#include "api/route_table.h"
#include "embeddings/local_embeddings.h"
#include "embeddings/semantic_search.h"

namespace zelvik::embeddings {

class EmbeddingRoutes {
public:
    EmbeddingRoutes(
        ConfigStore& config, EmbeddingModels const& models, LocalEmbeddings& embeddings, SemanticSearch& search)
        : config_(config)
        , models_(models)
        , embeddings_(embeddings)
        , search_(search)
    {
    }

    void registerRoutes(api::RouteTable&);

private:
    void handleLocalEmbeddingModel(http::Request&, http::Reply&);
    void setModel(http::Request&, http::Reply&);
    void handleSearch(http::Request&, http::Reply&);

    ConfigStore& config_;
    EmbeddingModels const& models_;
    LocalEmbeddings& embeddings_;
    SemanticSearch& search_;
};

} // namespace zelvik::embeddings
