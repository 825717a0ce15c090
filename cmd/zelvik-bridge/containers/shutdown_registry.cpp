#include "containers/shutdown_registry.h"

#include <future>

namespace zelvik::containers {

Result<std::string> ShutdownRegistry::RunRegisteredContainer(
    Context const& context, Client const& client, RunOpts const& options, Cleanup cleanup)
{
    auto id = client.RunContainer(context, options);
    if (id && AddWithCleanup(options.Name, cleanup))
        return id;
    client.Stop(options.Name);
    if (cleanup)
        cleanup();
    return id ? fail("sandbox bridge is shutting down") : id;
}

bool ShutdownRegistry::AddWithCleanup(std::string const& name, Cleanup cleanup)
{
    std::lock_guard lock(mutex_);
    if (!closed_)
        entries_.insert_or_assign(name, std::move(cleanup));
    return !closed_;
}

void ShutdownRegistry::Remove(std::string const& name)
{
    std::lock_guard lock(mutex_);
    entries_.erase(name);
}

void ShutdownRegistry::StopAll(Client const& client)
{
    std::map<std::string, Cleanup> entries;
    {
        std::lock_guard lock(mutex_);
        closed_ = true;
        entries.swap(entries_);
    }
    // At the same time, because a slow engine takes many seconds for each.
    std::vector<std::future<void>> stops;
    for (auto const& [name, cleanup] : entries)
        stops.push_back(std::async(std::launch::async, [&client, &name = name] { client.Stop(name); }));
    stops.clear(); // waits
    for (auto const& [name, cleanup] : entries) {
        if (cleanup)
            cleanup();
    }
}

} // namespace zelvik::containers
