#include "llmserver/server_pool.h"

#include "llmserver/running_server.h"
#include "net/loopback_port.h"

#include <algorithm>
#include <thread>

namespace zelvik::llmserver {
namespace {

using namespace std::chrono_literals;

constexpr auto sweepInterval = 60s;

} // namespace

int serverThreads()
{
    return static_cast<int>(std::max(1U, std::thread::hardware_concurrency() / 2));
}

ServerPool::ModelFile::ModelFile(Path file)
    : path(std::move(file))
{
    std::error_code sizeError, timeError;
    size = std::filesystem::file_size(path, sizeError);
    time = std::filesystem::last_write_time(path, timeError);
    exists = !sizeError && !timeError;
}

// Not by a file that is gone: a recording goes on when its model is deleted.
bool ServerPool::ModelFile::isReplacedBy(ModelFile const& other) const
{
    return other.exists && std::tie(path, size, time) != std::tie(other.path, other.size, other.time);
}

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

Result<Endpoint> ServerPool::ensureRunning(Context const& context, Key const& key, Program const& program)
{
    auto const wait = std::make_shared<Start>(key, context);
    OnCancel const onShutdown(shutdown_.context(), [&] { wait->cancellation.cancel(); });
    {
        std::lock_guard lock(mutex_);
        std::erase_if(starts_, [](auto const& start) { return start.expired(); });
        starts_.push_back(wait);
    }
    auto running = reuse(key, program.engine, program.modelPath);
    auto endpoint = running ? *std::move(running) : start(*wait, program);
    if (shutdown_.context().ended())
        return fail(errShuttingDown);
    std::lock_guard lock(mutex_);
    if (wait->isStopped)
        return fail(errServerStopped);
    return endpoint;
}

std::optional<Endpoint> ServerPool::reuse(Key const& key, std::optional<Engine> engine, Path const& modelPath)
{
    ModelFile const file(modelPath);
    std::unique_lock lock(mutex_);
    auto const found = servers_.find(key);
    if (found == servers_.end() || (engine && found->second.engine != *engine) || found->second.file.isReplacedBy(file)
        || !found->second.server->isRunning())
        return std::nullopt;
    found->second.stopsWhenUnused = false;
    Endpoint endpoint { found->second.server->baseURL(), key.modelID, Usage::hold(found->second.usage) };
    int const port = found->second.server->port();
    lock.unlock();
    if (!isPortAlive(port))
        return std::nullopt;
    return endpoint;
}

Result<KeyedLock::Guard> ServerPool::lockStarts(Context const& context, serverMode mode)
{
    return startLock_.acquire(context, std::to_string(std::to_underlying(mode)));
}

Result<Endpoint> ServerPool::start(Start const& start, Program const& program)
{
    auto const& key = start.key;
    auto const& context = start.cancellation.context();
    auto const startLock = TRY(lockStarts(context, key.mode));
    TRY(context.check());
    if (auto endpoint = reuse(key, program.engine, program.modelPath)) // started by the caller that we waited for
        return *std::move(endpoint);
    stopIf([&](Key const& other, Entry const& entry) {
        return other == key || (key.mode == serverMode::Chat && !entry.usage->isHeld());
    });

    ModelFile file(program.modelPath);
    auto const launch = TRY(program.prepare());
    auto server = TRY(runningServer::spawn(context, launch, log_, clock_));

    auto usage = std::make_shared<Usage>(clock_);
    Endpoint endpoint { server->baseURL(), key.modelID, Usage::hold(usage) };
    std::lock_guard lock(mutex_);
    if (!sweeper_)
        sweeper_ = tasks_.start("idle model server sweeper", std::bind_front(&ServerPool::idleSweeper, this));
    if (!start.isStopped) {
        servers_.emplace(
            key, Entry { std::move(server), program.engine, std::move(file), std::move(usage), start.stopsWhenUnused });
    }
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

void ServerPool::stop(Matches const& matches)
{
    std::vector<std::shared_ptr<Start>> stopped;
    {
        std::lock_guard lock(mutex_);
        for (auto const& entry : starts_) {
            if (auto const start = entry.lock(); start && matches(start->key)) {
                start->isStopped = true; // from now on it adds no server
                stopped.push_back(start);
            }
        }
    }
    for (auto const& start : stopped)
        start->cancellation.cancel();
    stopIf([&](Key const& key, Entry const&) { return matches(key); });
}

void ServerPool::stopWhenUnused(Matches const& matches)
{
    {
        std::lock_guard lock(mutex_);
        for (auto const& entry : starts_) {
            if (auto const start = entry.lock(); start && matches(start->key))
                start->stopsWhenUnused = true;
        }
        for (auto& [key, entry] : servers_)
            entry.stopsWhenUnused |= matches(key);
    }
    stopIf([](Key const&, Entry const& entry) { return entry.stopsWhenUnused && !entry.usage->isHeld(); });
}

void ServerPool::Shutdown()
{
    shutdown_.cancel();
    std::vector<Result<KeyedLock::Guard>> startLocks;
    for (auto const mode : { serverMode::Chat, serverMode::Embedding, serverMode::Speech })
        startLocks.push_back(lockStarts(Context::background(), mode));
    if (sweeper_) { // nothing sets it any more, and the sweeper itself needs mutex_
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
    std::vector<Path> paths;
    {
        std::lock_guard lock(mutex_);
        for (auto const& [key, entry] : servers_)
            paths.push_back(entry.file.path);
    }
    std::erase_if(paths, [](Path const& path) { return ModelFile(path).exists; });
    stopIf([&](Key const&, Entry const& entry) {
        if (entry.usage->isHeld())
            return false;
        bool const isDeleted = std::ranges::count(paths, entry.file.path) > 0;
        return entry.stopsWhenUnused || (clock_.steadyNow() >= keepWarmUntil_ && (isDeleted || entry.usage->isIdle()));
    });
}

} // namespace zelvik::llmserver
