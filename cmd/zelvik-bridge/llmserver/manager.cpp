#include "llmserver/manager.h"

#include "llmserver/running_server.h"
#include "net/loopback_port.h"
#include "platform/system.h"

namespace zelvik::llmserver {
namespace {

std::vector<std::string> serverArgs(Installed const& model, int port, int contextSize, Engine engine, serverMode mode)
{
    std::vector<std::string> arguments { "-m", model.ModelPath, "--host", "127.0.0.1", "--port", std::to_string(port),
        "--no-webui", "--ctx-size", std::to_string(contextSize) };
    if (mode == serverMode::Embedding)
        arguments.insert(arguments.end(), { "--embedding", "--pooling", "last" });
    else
        arguments.push_back("--jinja");
    if (engine != Engine::Cpu)
        arguments.insert(arguments.end(), { "-ngl", "99", "-fa", "on" });
    if (!model.MmprojPath.empty())
        arguments.insert(arguments.end(), { "--mmproj", model.MmprojPath });
    return arguments;
}

// By default the server's slots share one context, and two simultaneous chats overflow it. With one slot they queue.
std::vector<std::string> serverEnvironment()
{
    if (!environment("LLAMA_ARG_N_PARALLEL").empty())
        return {};
    return { "LLAMA_ARG_N_PARALLEL=1" };
}

} // namespace

Manager::Manager(BinaryResolver resolver, std::int64_t ctxSizeOverride, Tasks& tasks, Log& log, Clock& clock)
    : resolver_(std::move(resolver))
    , ctxSizeOverride_(ctxSizeOverride)
    , pool_(tasks, log, clock)
{
}

Result<Endpoint> Manager::ensureRunning(Context const& context, Installed const& model, Engine engine, serverMode mode)
{
    return pool_.ensureRunning(context, { model.ID, mode }, engine, [&] { return prepareLaunch(model, engine, mode); });
}

Result<ServerLaunch> Manager::prepareLaunch(Installed const& model, Engine engine, serverMode mode) const
{
    auto const program
        = TRY(within(fmt::format("locate binary for engine {}", toString(engine)), resolver_.Path(engine)));
    int const port = TRY(within("pick port", freeLoopbackPort()));
    int const contextSize = ChooseContextSize(model.SizeBytes, ctxSizeOverride_);
    return ServerLaunch {
        .command = { program, serverArgs(model, port, contextSize, engine, mode), serverEnvironment() },
        .port = port,
        .readyPath = "/health",
        .require200 = true,
        .notReady = "llama-server failed to become healthy",
    };
}

} // namespace zelvik::llmserver
