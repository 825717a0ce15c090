#include "services/airuntime/adapters/opencode/server_process.h"

#include "services/airuntime/adapters/opencode/server_client.h"

namespace zelvik::airuntime::opencode {

std::vector<std::string> ServerProcess::arguments(int port)
{
    return { "--pure", "serve", "--hostname", "127.0.0.1", "--port", std::to_string(port), "--print-logs" };
}

ServerProcess::ServerProcess(int port)
    : baseURL_(fmt::format("http://127.0.0.1:{}", port))
{
}

Result<std::shared_ptr<ServerProcess>> ServerProcess::start(
    Command command, int port, std::function<void(std::string_view)> logLine)
{
    command.killDescendants = true; // the commands that OpenCode runs are in process groups of their own
    std::shared_ptr<ServerProcess> server(new ServerProcess(port));
    auto process = ChildProcess::start(
        command, { .onErrorLine = std::move(logLine), .onExit = [alive = &server->alive_](Exit) { alive->cancel(); } });
    if (!process)
        return fail(process.error());
    server->process_ = *std::move(process);
    return server;
}

Result<> ServerProcess::waitUntilReady(Context const& context, Clock& clock) const
{
    Cancellation waiting(context);
    OnCancel const stopWaiting(alive_.context(), [&] { waiting.cancel(); });
    auto const ready = waitForOpencode(waiting.context(), baseURL_, clock);
    if (ready)
        return {};
    TRY(context.check());
    return hasEnded() ? fail("OpenCode server ended before it was ready") : ready;
}

void ServerProcess::stop()
{
    if (!process_)
        return;
    process_->kill();
    (void)process_->wait(Context::background());
}

} // namespace zelvik::airuntime::opencode
