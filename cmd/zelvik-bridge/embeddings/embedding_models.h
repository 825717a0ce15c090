// Selects the installed model that computes the embeddings of documents and queries, and calls its server.
#pragma once

#include "core/config_file.h"
#include "embeddings/embedding_provider.h"
#include "llmserver/local_models.h"

namespace zelvik::embeddings {

inline constexpr ErrorKind errNoEmbeddingModel { "no local embedding model installed" };
inline constexpr ErrorKind errEmbeddingsDisabled { "local embeddings disabled" };

class EmbeddingModels {
public:
    // If a provider is given, it is used instead of any installed model.
    EmbeddingModels(ConfigStore const& config, llmserver::LocalModels& models,
        std::shared_ptr<localEmbeddingProvider> localEmbeddingOverride = nullptr)
        : config_(config)
        , models_(models)
        , localEmbeddingOverride_(std::move(localEmbeddingOverride))
    {
    }

    // The model named in the settings, else the first embedding model.
    Result<llmserver::Installed> localEmbeddingInstalled() const;

    Result<llmserver::Installed> findInstalledModel(std::string_view id) const;

    Result<std::shared_ptr<localEmbeddingProvider>> provider() const;

    void stopServers() const;

private:
    ConfigStore const& config_;
    llmserver::LocalModels& models_;
    std::shared_ptr<localEmbeddingProvider> const localEmbeddingOverride_;
};

// Calls a server's OpenAI-compatible embeddings endpoint.
Result<std::vector<EmbeddingVector>> requestLocalEmbeddingVectors(
    Context const&, std::string_view base, std::string const& model, std::vector<std::string> const& texts);

} // namespace zelvik::embeddings
