// Runs the speech models: one whisper-server for each, started on demand and stopped after five idle minutes.
#pragma once

#include "llmserver/server_pool.h"

namespace zelvik::llmserver {

// Thread-safe. Constructing it starts no thread and no process. The functions behave like those of Manager.
class WhisperManager {
public:
    WhisperManager(BinaryResolver, Tasks&, Log&, Clock& = systemClock());

    Result<Endpoint> EnsureRunning(Context const&, std::string modelID, Path const& modelPath, Engine);
    void stop(std::string_view modelID)
    {
        pool_.stop([&](auto const& server) { return server.modelID == modelID; });
    }
    void KeepWarm(Duration duration) { pool_.KeepWarm(duration); }
    void Shutdown() { pool_.Shutdown(); }

private:
    Result<ServerLaunch> prepareLaunch(Context const&, Path const& modelPath, Engine) const;

    BinaryResolver const resolver_;
    Log& log_;
    ServerPool pool_;
};

} // namespace zelvik::llmserver
