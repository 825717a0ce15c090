#include "llmserver/whisper_manager.h"

#include "base/crypto.h"
#include "base/log.h"
#include "llmserver/running_server.h"
#include "net/loopback_port.h"

namespace zelvik::llmserver {

WhisperManager::WhisperManager(BinaryResolver resolver, Tasks& tasks, Log& log, Clock& clock)
    : resolver_(std::move(resolver))
    , log_(log)
    , pool_(tasks, log, clock)
{
}

Result<Endpoint> WhisperManager::EnsureRunning(
    Context const& context, std::string modelID, Path const& modelPath, Engine engine)
{
    if (modelPath.empty())
        return fail("ensure: empty whisper model path");
    return pool_.ensureRunning(context, { std::move(modelID), serverMode::Speech },
        { engine, modelPath, [&] { return prepareLaunch(modelPath, engine); } });
}

Result<ServerLaunch> WhisperManager::prepareLaunch(Path const& modelPath, Engine engine) const
{
    auto const program
        = TRY(within(fmt::format("locate whisper-server for engine {}", toString(engine)), resolver_.Path(engine)));
    log_("[whisper] engine={} binary={}", toString(engine), program.string());
    int const port = TRY(within("pick port", freeLoopbackPort()));
    // Any web site may send requests to a port of this computer. It can't guess the path.
    auto const basePath = "/" + TRY(crypto::randomHex(16));
    return ServerLaunch {
        .command = { program,
            { "--model", modelPath, "--host", "127.0.0.1", "--port", std::to_string(port), "--request-path", basePath,
                "--threads", std::to_string(serverThreads()) } },
        .port = port,
        .basePath = basePath,
        .readyPath = "/",
        .notReady = "whisper-server failed to become ready",
    };
}

} // namespace zelvik::llmserver
