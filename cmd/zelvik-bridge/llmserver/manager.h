// Runs the local language models: one llama-server for each model and mode, started on demand and stopped after five
// idle minutes.
#pragma once

#include "llmserver/installed_models.h"
#include "llmserver/server_pool.h"

namespace zelvik::llmserver {

// Thread-safe. Constructing it starts no thread and no process.
class Manager {
public:
    // The context size is the setting `local_model_ctx_size`; 0 means automatic.
    Manager(BinaryResolver, std::int64_t ctxSizeOverride, Tasks&, Log&, Clock& = systemClock());

    // Returns a ready server, which is started if necessary. The context limits the wait (90 s at most for a start),
    // not the server's life. Keep the endpoint while you use the server: it protects it from the idle sweep.
    // Fails with ErrBinaryNotFound if llama-server is missing, and with errShuttingDown once Shutdown() has begun.
    Result<Endpoint> ensureRunning(Context const&, Installed const&, Engine, serverMode);
    Result<Endpoint> EnsureRunning(Context const& context, Installed const& model, Engine engine)
    {
        return ensureRunning(context, model, engine, serverMode::Chat);
    }

    // The model's server if it is ready, on whatever engine. Starts none, and doesn't wait for one that is starting.
    std::optional<Endpoint> running(Installed const& model, serverMode mode)
    {
        return pool_.running({ model.ID, mode }, model.ModelPath);
    }

    // Counts as a use of the model's servers, in every mode.
    void Touch(std::string_view modelID) { pool_.Touch(modelID); }

    // For this long from now no server of any model is stopped for being idle. Replaces the previous window.
    void KeepWarm(Duration duration) { pool_.KeepWarm(duration); }

    // Whether a server of the model accepts connections. Doesn't wait for one that is starting.
    bool IsWarm(std::string_view modelID) const { return pool_.IsWarm(modelID); }

    // See ServerPool.
    void stopWhenUnused(ServerPool::Matches const& matches) { pool_.stopWhenUnused(matches); }

    // These also stop servers that are in use or still starting.
    void StopEmbedding()
    {
        pool_.stop([](auto const& server) { return server.mode == serverMode::Embedding; });
    }
    void StopAll()
    {
        pool_.stop([](auto const&) { return true; });
    }

    // Aborts a start in progress, stops every server and refuses later starts.
    void Shutdown() { pool_.Shutdown(); }

private:
    Result<ServerLaunch> prepareLaunch(Installed const&, Engine, serverMode) const;

    BinaryResolver const resolver_;
    std::int64_t const ctxSizeOverride_;
    ServerPool pool_;
};

} // namespace zelvik::llmserver
