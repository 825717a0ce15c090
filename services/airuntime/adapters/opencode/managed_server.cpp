#include "services/airuntime/adapters/opencode/managed_server.h"

#include "net/loopback_port.h"
#include "services/airuntime/adapters/opencode/server_client.h"

namespace zelvik::airuntime::opencode {

using namespace std::chrono_literals;

namespace {

// OpenCode runs commands and edits files without asking unless it is told to ask. The settings in a project's folder
// could take that back, so they are not read.
std::map<std::string, std::string> const environment {
    { "OPENCODE_CONFIG_CONTENT", R"({"permission":{"bash":"ask","edit":"ask"}})" },
    { "OPENCODE_DISABLE_PROJECT_CONFIG", "1" },
};

} // namespace

struct ManagedServer::Running {
    explicit Running(Context const& lifetime)
        : alive(lifetime)
    {
    }

    std::string baseURL;
    bool ready = false;                    // used under ensuring_ only
    Cancellation alive;                    // ends when the process exits or is to be killed
    std::unique_ptr<ChildProcess> process; // destroyed before what its listeners use
    std::optional<OnCancel> killWithLifetime;
};

ManagedServer::ManagedServer(
    Context lifetime, CommandFactory makeCommand, std::function<void(std::string_view)> logLine, Clock& clock)
    : lifetime_(std::move(lifetime))
    , makeCommand_(std::move(makeCommand))
    , logLine_(std::move(logLine))
    , clock_(clock)
{
}

Result<ServerInfo> ManagedServer::Ensure(Context const& context)
{
    auto const guard = TRY(ensuring_.acquire(context, {}));
    auto server = running();
    auto const answers = [&] {
        // During a turn the server can take a second to answer.
        return !server->ready || isServerReady(context, server->baseURL, 5s);
    };
    if (server && (server->alive.context().ended() || !answers())) {
        TRY(context.check());
        stop(server);
        server = nullptr;
    }
    if (!server)
        server = TRY(start());
    if (!server->ready) {
        Cancellation waiting(context);
        OnCancel const stopWaiting(server->alive.context(), [&] { waiting.cancel(); });
        if (auto const ready = waitForOpencode(waiting.context(), server->baseURL, clock_); !ready) {
            TRY(context.check());
            bool const ended = server->alive.context().ended();
            stop(server);
            return fail(ended ? Error("OpenCode server ended before it was ready") : ready.error());
        }
        server->ready = true;
    }
    return ServerInfo { .BaseURL = server->baseURL };
}

void ManagedServer::Close()
{
    if (auto const server = running())
        stop(server);
}

Result<std::shared_ptr<ManagedServer::Running>> ManagedServer::start()
{
    TRY(lifetime_.check());
    auto const port = TRY(freeLoopbackPort());
    auto const command = TRY(makeCommand_(
        { "--pure", "serve", "--hostname", "127.0.0.1", "--port", std::to_string(port), "--print-logs" }, environment));
    auto server = std::make_shared<Running>(lifetime_);
    server->baseURL = fmt::format("http://127.0.0.1:{}", port);
    server->process = TRY(ChildProcess::start(
        command, { .onErrorLine = logLine_, .onExit = [alive = &server->alive](Exit) { alive->cancel(); } }));
    server->killWithLifetime.emplace(lifetime_, [process = server->process.get()] { process->kill(); });
    std::lock_guard lock(mutex_);
    running_ = server;
    return server;
}

void ManagedServer::stop(std::shared_ptr<Running> const& server)
{
    {
        std::lock_guard lock(mutex_);
        if (running_ == server)
            running_ = nullptr;
    }
    server->alive.cancel();
    // The commands that OpenCode runs are in process groups of their own.
    if (int const id = server->process->id())
        killProcessTree(id);
    (void)server->process->wait(Context::background());
}

std::shared_ptr<ManagedServer::Running> ManagedServer::running() const
{
    std::lock_guard lock(mutex_);
    return running_;
}

} // namespace zelvik::airuntime::opencode
