#include "services/airuntime/adapters/opencode/server_process.h"

#include "base/crypto.h"
#include "net/loopback_port.h"
#include "platform/process_tree.h"
#include "services/airuntime/adapters/opencode/server_client.h"

namespace zelvik::airuntime::opencode {

static constexpr char userName[] = "opencode";

Result<ServerAddress> ServerAddress::choose()
{
    return ServerAddress(TRY(freeLoopbackPort()), TRY(crypto::randomHex(32)));
}

std::vector<std::string> ServerAddress::arguments() const
{
    return { "--pure", "serve", "--hostname", "127.0.0.1", "--port", std::to_string(port_), "--print-logs" };
}

std::map<std::string, std::string> ServerAddress::environment() const
{
    return { { "OPENCODE_SERVER_USERNAME", userName }, { "OPENCODE_SERVER_PASSWORD", password_ } };
}

std::string ServerAddress::url() const
{
    return fmt::format("http://{}:{}@127.0.0.1:{}", userName, password_, port_);
}

Result<std::shared_ptr<ServerProcess>> ServerProcess::start(
    Command command, ServerAddress const& address, std::function<void(std::string_view)> logLine)
{
    command.killDescendants = true; // the commands that OpenCode runs are in process groups of their own
    std::shared_ptr<ServerProcess> server(new ServerProcess(address.url()));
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

bool ServerProcess::runsCommands() const
{
    return hasDescendantInOtherSession(process_->id());
}

void ServerProcess::stop()
{
    if (!process_)
        return;
    process_->kill();
    (void)process_->wait(Context::background());
}

} // namespace zelvik::airuntime::opencode
