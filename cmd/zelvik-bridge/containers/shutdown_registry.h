// The running containers, so that none outlives the bridge.
#pragma once

#include "containers/engine.h"

#include <map>
#include <mutex>

namespace zelvik::containers {

class ShutdownRegistry {
public:
    using Cleanup = std::function<void()>; // may be empty

    // Starts a container and registers it. If that fails, also because StopAll() was called, there is no container and
    // the cleanup has run.
    Result<std::string> RunRegisteredContainer(Context const&, Client const&, RunOpts const&, Cleanup cleanup);

    // Returns false after StopAll(); the cleanup is then left to the caller.
    bool AddWithCleanup(std::string const& name, Cleanup cleanup);

    // For a container that its owner has stopped. Its cleanup doesn't run.
    void Remove(std::string const& name);

    // Stops all containers, then runs their cleanups. No container can be registered afterwards.
    void StopAll(Client const&);

private:
    std::mutex mutex_; // guards the fields below
    std::map<std::string, Cleanup> entries_;
    bool closed_ = false;
};

} // namespace zelvik::containers
