// What the user can change about local models: install and delete them, and choose the engine and the preferred model.
#pragma once

#include "llmserver/install.h"
#include "llmserver/local_models.h"

namespace zelvik::llmserver {

inline constexpr ErrorKind errInvalidChoice { "invalid choice" };
inline constexpr ErrorKind errBundledModel { "bundled models cannot be removed" };

struct EngineState {
    std::string configured;
    std::string probed;
    std::string effective;
    std::vector<std::string> available;
    std::uint64_t total_memory_bytes = 0;
    std::uint64_t free_disk_bytes = 0;
    std::vector<std::string> missing_programs; // of "llama-server" and "whisper-server"

    static constexpr auto fields
        = json::fields(json::field("configured", &EngineState::configured), json::field("probed", &EngineState::probed),
            json::field("effective", &EngineState::effective), json::field("available", &EngineState::available),
            json::field("total_memory_bytes", &EngineState::total_memory_bytes),
            json::field("free_disk_bytes", &EngineState::free_disk_bytes),
            json::optional("missing_programs", &EngineState::missing_programs));
};

// Thread-safe.
class ModelSetup {
public:
    // The callback runs after an install has made its model the embedding model.
    ModelSetup(ConfigStore& config, LocalModels& models, Log& log, std::function<void()> onEmbeddingModelInstalled)
        : config_(config)
        , models_(models)
        , log_(log)
        , onEmbeddingModelInstalled_(std::move(onEmbeddingModelInstalled))
    {
    }

    LocalModels& models() const { return models_; }

    // The speech models are at the end of `models`.
    Result<Manifest> catalogue(Context const&) const;

    Result<> install(Context const&, ManifestModel const&, OnProgress const&);

    // An id that is not installed is no error. Fails with errBundledModel.
    Result<> remove(std::string_view id);

    EngineState engineState(Context const&) const;
    // Stops every llama-server. Fails with errInvalidChoice for an unknown name; an empty one means "auto".
    Result<> setEngine(std::string_view name);

    bool enabled() const { return !config_.snapshot().local_models_disabled; }
    Result<> setEnabled(bool);

    std::string preferred() const { return config_.snapshot().preferred_local_model; }
    // Warms the model. An empty id clears the preference. Fails with errInvalidChoice unless it is a chat model.
    Result<> setPreferred(std::string_view id);

private:
    Result<> save(std::function<void(Config&)> const& change) { return within("save config", config_.change(change)); }

    ConfigStore& config_;
    LocalModels& models_;
    Log& log_;
    std::function<void()> const onEmbeddingModelInstalled_;
};

} // namespace zelvik::llmserver
