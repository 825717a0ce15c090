// Which of the models on this computer turns documents and queries into vectors, and how it is asked to.
#pragma once

#include "core/config_file.h"
#include "embeddings/embedding_provider.h"
#include "llmserver/local_models.h"

namespace zelvik::embeddings {

class EmbeddingModels {
public:
    // A computer without local models has null. A provider that is given here takes the place of them all.
    EmbeddingModels(ConfigStore const& config, llmserver::LocalModels* models,
        std::shared_ptr<localEmbeddingProvider> localEmbeddingOverride = nullptr)
        : config_(config)
        , models_(models)
        , localEmbeddingOverride_(std::move(localEmbeddingOverride))
    {
    }

    // The model that the settings name, else the first one that is made for embeddings.
    Result<llmserver::Installed> localEmbeddingInstalled() const;

    Result<llmserver::Installed> findInstalledModel(std::string_view id) const;

    // Starts nothing yet.
    Result<std::shared_ptr<localEmbeddingProvider>> provider() const;

    void stopServers() const;

private:
    ConfigStore const& config_;
    llmserver::LocalModels* const models_;
    std::shared_ptr<localEmbeddingProvider> const localEmbeddingOverride_;
};

// Asks a server that speaks the OpenAI embeddings interface.
Result<std::vector<EmbeddingVector>> requestLocalEmbeddingVectors(
    Context const&, std::string_view base, std::string const& model, std::vector<std::string> const& texts);

} // namespace zelvik::embeddings
