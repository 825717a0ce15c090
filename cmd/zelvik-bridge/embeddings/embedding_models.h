// Selects the installed model that computes the embeddings of documents and queries, and calls its server.
#pragma once

#include "core/config_file.h"
#include "embeddings/embedding_provider.h"
#include "llmserver/local_models.h"

namespace zelvik::embeddings {

// A search has its full-text result already, so it waits no longer than this for the vector of its query.
inline constexpr auto queryTimeout = std::chrono::seconds(2);

enum class QueryVectors {
    Own,
    OfDaemon, // for stdio bridges: one copy of the model takes gigabytes
};

inline constexpr ErrorKind errNoEmbeddingModel { "no local embedding model installed" };
inline constexpr ErrorKind errEmbeddingsDisabled { "local embeddings disabled" };

class EmbeddingModels {
public:
    // If a provider is given, it is used instead of any installed model.
    EmbeddingModels(ConfigStore const& config, llmserver::LocalModels& models,
        std::shared_ptr<localEmbeddingProvider> localEmbeddingOverride = nullptr,
        QueryVectors queryVectors = QueryVectors::Own)
        : config_(config)
        , models_(models)
        , queryVectors_(queryVectors)
        , localEmbeddingOverride_(std::move(localEmbeddingOverride))
    {
    }

    // The model named in the settings, else the first embedding model.
    Result<llmserver::Installed> localEmbeddingInstalled() const;

    Result<llmserver::Installed> findInstalledModel(std::string_view id) const;

    Result<std::shared_ptr<localEmbeddingProvider>> provider() const;

    // The vector of a search query, within queryTimeout. Fails if no server is ready.
    Result<EmbeddingVector> embedQuery(Context const&, localEmbeddingProvider&, std::string const& query) const;

    void stopServers() const;

private:
    ConfigStore const& config_;
    llmserver::LocalModels& models_;
    QueryVectors const queryVectors_;
    std::shared_ptr<localEmbeddingProvider> const localEmbeddingOverride_;
};

// What a stdio bridge asks the daemon, and its answer.
inline constexpr std::string_view queryVectorPath = "/local-models/embedding/query";

struct QueryVectorRequest {
    std::string model;
    std::string query;

    static constexpr auto fields = json::fields(
        json::field("model", &QueryVectorRequest::model), json::field("query", &QueryVectorRequest::query));
};

struct QueryVectorResponse {
    EmbeddingVector vector;

    static constexpr auto fields = json::fields(json::field("vector", &QueryVectorResponse::vector));
};

// Calls a server's OpenAI-compatible embeddings endpoint.
Result<std::vector<EmbeddingVector>> requestLocalEmbeddingVectors(
    Context const&, std::string_view base, std::string const& model, std::vector<std::string> const& texts);

} // namespace zelvik::embeddings
