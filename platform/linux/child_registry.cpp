#include "platform/linux/child_registry.h"

#include "platform/child_process.h"
#include "platform/linux/context_poll.h"
#include "platform/linux/process_files.h"

#include <condition_variable>
#include <csignal>
#include <map>
#include <mutex>

namespace zelvik {
namespace {

struct Registry {
    std::mutex mutex; // guards the fields below
    std::condition_variable changed;
    std::map<int, bool> children; // process ids, and whether to kill it at once
    int starting = 0;             // children that may already run but are not registered yet
    bool exiting = false;
};

Registry& registry()
{
    static auto* const instance = new Registry; // never destroyed: detached threads use it until the process exits
    return *instance;
}

} // namespace

Result<int> startRegisteredChild(bool killAtOnce, std::function<Result<int>()> const& start)
{
    auto& all = registry();
    std::unique_lock lock(all.mutex);
    if (all.exiting)
        return fail(Error("the program is exiting", Cause::Closed));
    ++all.starting;
    lock.unlock();

    auto id = start();

    lock.lock();
    if (id)
        all.children.emplace(*id, killAtOnce);
    --all.starting;
    all.changed.notify_all();
    return id;
}

void unregisterChild(int processId)
{
    auto& all = registry();
    std::lock_guard lock(all.mutex);
    all.children.erase(processId);
}

void killRegisteredChildren()
{
    auto& all = registry();
    std::unique_lock lock(all.mutex);
    all.exiting = true;
    // A start can hang, for example on an unreachable network drive. That must not prevent the exit.
    all.changed.wait_for(lock, std::chrono::seconds(2), [&] { return all.starting == 0; });
    for (auto const& [id, killAtOnce] : all.children) {
        if (!killAtOnce)
            kill(-id, SIGTERM);
    }
    auto const limit = Context::background().withTimeout(timeToCleanUp);
    for (auto const& [id, killAtOnce] : all.children) {
        auto const process = watchProcess(id);
        pollfd ended { process.number(), POLLIN, 0 };
        if (!killAtOnce)
            ContextPoll(limit).wait({ &ended, 1 });
        killProcessTree(id);
    }
    lock.release(); // stays locked
}

} // namespace zelvik
