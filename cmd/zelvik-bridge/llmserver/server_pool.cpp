#include "llmserver/server_pool.h"

#include "llmserver/running_server.h"
#include "net/loopback_port.h"

#include <algorithm>

namespace zelvik::llmserver {
namespace {

using namespace std::chrono_literals;

constexpr auto sweepInterval = 60s;
constexpr auto idleTimeout = 5min;

} // namespace

struct ServerPool::Usage {
    void touch() { lastUsedAt = clock.steadyNow(); }
    bool isIdle() const { return holds == 0 && clock.steadyNow() - lastUsedAt.load() > idleTimeout; }

    static std::shared_ptr<void> hold(std::shared_ptr<Usage> const& usage)
    {
        ++usage->holds;
        return { usage.get(), [usage](void*) {
                    usage->touch(); // first, so that no sweep sees the server released and unused
                    --usage->holds;
                } };
    }

    Clock const& clock;
    std::atomic<SteadyTime> lastUsedAt {};
    std::atomic<int> holds = 0;
};

ServerPool::ServerPool(Tasks& tasks, Log& log, Clock& clock)
    : tasks_(tasks)
    , log_(log)
    , clock_(clock)
{
}

ServerPool::~ServerPool()
{
    Shutdown();
}

Result<Endpoint> ServerPool::ensureRunning(
    Context const& context, Key const& key, Engine engine, std::function<Result<ServerLaunch>()> const& prepare)
{
    Cancellation wait(context);
    OnCancel const onShutdown(shutdown_.context(), [&] { wait.cancel(); });
    auto running = reuse(key, engine);
    auto endpoint = running ? *std::move(running) : start(wait.context(), key, engine, prepare);
    if (shutdown_.context().ended())
        return fail(errShuttingDown);
    return endpoint;
}

std::optional<Endpoint> ServerPool::reuse(Key const& key, std::optional<Engine> engine)
{
    std::unique_lock lock(mutex_);
    auto const found = servers_.find(key);
    if (found == servers_.end() || (engine && found->second.engine != *engine) || !found->second.server->isRunning())
        return std::nullopt;
    Endpoint endpoint { found->second.server->baseURL(), key.modelID, Usage::hold(found->second.usage) };
    int const port = found->second.server->port();
    lock.unlock();
    if (!isPortAlive(port))
        return std::nullopt;
    return endpoint;
}

Result<Endpoint> ServerPool::start(
    Context const& context, Key const& key, Engine engine, std::function<Result<ServerLaunch>()> const& prepare)
{
    auto const startLock = TRY(lockStarts(context));
    TRY(context.check());
    if (auto endpoint = reuse(key, engine)) // started by the caller that we waited for
        return *std::move(endpoint);
    stopIf([&](Key const& other, Entry const&) { return other == key; });

    auto const launch = TRY(prepare());
    auto server = TRY(runningServer::spawn(context, launch, log_, clock_));
    if (!sweeper_)
        sweeper_ = tasks_.start("idle model server sweeper", std::bind_front(&ServerPool::idleSweeper, this));

    auto usage = std::make_shared<Usage>(clock_);
    Endpoint endpoint { server->baseURL(), key.modelID, Usage::hold(usage) };
    std::lock_guard lock(mutex_);
    servers_.emplace(key, Entry { std::move(server), engine, std::move(usage) });
    return endpoint;
}

void ServerPool::Touch(std::string_view modelID)
{
    std::lock_guard lock(mutex_);
    for (auto const& [key, entry] : servers_) {
        if (key.modelID == modelID)
            entry.usage->touch();
    }
}

void ServerPool::KeepWarm(Duration duration)
{
    std::lock_guard lock(mutex_);
    keepWarmUntil_ = clock_.steadyNow() + duration;
}

bool ServerPool::IsWarm(std::string_view modelID) const
{
    std::vector<int> ports;
    {
        std::lock_guard lock(mutex_);
        for (auto const& [key, entry] : servers_) {
            if (key.modelID == modelID && entry.server->isRunning())
                ports.push_back(entry.server->port());
        }
    }
    return std::ranges::any_of(ports, isPortAlive);
}

void ServerPool::stop(std::optional<serverMode> mode)
{
    auto const startLock = lockStarts(Context::background()); // so that a server that is starting is stopped too
    stopIf([&](Key const& key, Entry const&) { return !mode || key.mode == mode; });
}

void ServerPool::Shutdown()
{
    shutdown_.cancel();
    auto const startLock = lockStarts(Context::background());
    if (sweeper_) {
        sweeper_.cancel();
        (void)sweeper_.join();
    }
    stopIf([](Key const&, Entry const&) { return true; });
}

void ServerPool::stopIf(std::function<bool(Key const&, Entry const&)> const& matches)
{
    std::vector<std::unique_ptr<runningServer>> stopped; // destroyed after the lock is released
    std::lock_guard lock(mutex_);
    for (auto& [key, entry] : servers_) {
        if (matches(key, entry))
            stopped.push_back(std::move(entry.server));
    }
    std::erase_if(servers_, [](auto const& server) { return !server.second.server; });
}

void ServerPool::idleSweeper(Context const& context)
{
    while (clock_.sleep(context, sweepInterval))
        sweepOnce();
}

void ServerPool::sweepOnce()
{
    stopIf(
        [&](Key const&, Entry const& entry) { return clock_.steadyNow() >= keepWarmUntil_ && entry.usage->isIdle(); });
}

} // namespace zelvik::llmserver
