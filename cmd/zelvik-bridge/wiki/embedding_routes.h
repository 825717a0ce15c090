// Which model the wiki search uses, as the pages show and choose it.
#pragma once

#include "net/http.h"
#include "wiki/local_embeddings.h"

namespace zelvik {

class EmbeddingRoutes {
public:
    EmbeddingRoutes(ConfigStore& config, EmbeddingModels const& models, LocalEmbeddings& embeddings)
        : config_(config)
        , models_(models)
        , embeddings_(embeddings)
    {
    }

    void registerRoutes(http::routeMux&);

private:
    void handleLocalEmbeddingModel(http::Request&, http::Reply&);
    void choose(http::Request&, http::Reply&);

    ConfigStore& config_;
    EmbeddingModels const& models_;
    LocalEmbeddings& embeddings_;
};

} // namespace zelvik
