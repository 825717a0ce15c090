// The routes that read and set the embedding model, and compute vectors for stdio bridges.
#pragma once

#include "api/route_table.h"
#include "embeddings/local_embeddings.h"

namespace zelvik::embeddings {

class EmbeddingRoutes {
public:
    EmbeddingRoutes(ConfigStore& config, EmbeddingModels const& models, LocalEmbeddings& embeddings)
        : config_(config)
        , models_(models)
        , embeddings_(embeddings)
    {
    }

    void registerRoutes(api::RouteTable&);

private:
    void handleLocalEmbeddingModel(http::Request&, http::Reply&);
    void setModel(http::Request&, http::Reply&);
    void handleQueryVector(http::Request&, http::Reply&);

    ConfigStore& config_;
    EmbeddingModels const& models_;
    LocalEmbeddings& embeddings_;
};

} // namespace zelvik::embeddings
