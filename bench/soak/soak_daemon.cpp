/*
 * Runs the daemon's process through its starts, kills and stops, and tells other threads where to
 * reach it. start() reads the address from the error output and publishes it once /health has
 * answered. kill() and stop() withdraw it before they touch the process, so a client whose request
 * then fails can see through isCurrent() that the daemon was ending.
 */
#include "soak/soak_daemon.h"

#include "net/http_client.h"

namespace zelvik::bench {

using namespace std::chrono_literals;

namespace {

constexpr auto timeout = 60s; // much longer than any start or stop may take

}

Result<Duration> SoakDaemon::start()
{
    auto const begin = SteadyClock::now();
    auto const context = Context::background().withTimeout(timeout);
    // Shared with the callbacks, since they belong to the process and can outlast this call.
    auto const urls = std::make_shared<Queue<std::string>>(1);
    process_ = TRY(ChildProcess::start(command_,
        { .onErrorLine =
                [urls](std::string_view line) {
                    constexpr std::string_view listening = "daemon listening on ";
                    if (auto const at = line.find(listening); at != line.npos)
                        (void)urls->tryPush(std::string(line.substr(at + listening.size())));
                },
            .onExit = [urls](Exit) { urls->close(); } }));
    // If the process exits before it listens, onExit closes the queue and this ends at once
    // instead of after the full timeout.
    auto const url = urls->pop(context);
    if (!url)
        return fail("the daemon does not listen: {}", url.error().text());
    auto const health = TRY(within("/health", http::send(context, { .url = *url + "/health" })));
    if (health.status != 200)
        return fail("/health answers {}", health.status);
    setUrl(*url);
    return SteadyClock::now() - begin;
}

void SoakDaemon::kill()
{
    setUrl({});
    process_ = nullptr;
}

Result<Duration> SoakDaemon::stop()
{
    setUrl({});
    auto const begin = SteadyClock::now();
    process_->terminate();
    auto const exit = TRY(within("stop the daemon", process_->wait(Context::background().withTimeout(timeout))));
    if (!exit.succeeded())
        return fail("the daemon exits with status {}", exit.status);
    return SteadyClock::now() - begin;
}

void SoakDaemon::setUrl(std::string url)
{
    std::lock_guard lock(mutex_);
    // Adds 1 for a new address and 0 for an empty one, so a number is never used for two lives.
    life_.number += !url.empty();
    life_.url = std::move(url);
    changed_.notify_all();
}

Result<SoakDaemon::Life> SoakDaemon::current(Context const& context) const
{
    std::unique_lock lock(mutex_);
    // The wait also ends when the context is cancelled, possibly without an address, hence the
    // check below.
    changed_.wait(lock, context.stopToken(), [&] { return !life_.url.empty(); });
    TRY(context.check());
    return life_;
}

bool SoakDaemon::isCurrent(Life const& life) const
{
    std::lock_guard lock(mutex_);
    // After a stop the number still matches but the address is empty; after a restart there is an
    // address but a higher number.
    return life_.number == life.number && !life_.url.empty();
}

} // namespace zelvik::bench
