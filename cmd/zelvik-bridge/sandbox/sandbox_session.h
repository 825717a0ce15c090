// One running container with the worktree of one run, in which coding tools work.
#pragma once

#include "agentcli/command_lines.h"
#include "containers/shutdown_registry.h"
#include "containers/worktree_projection.h"
#include "sandbox/container_record.h"
#include "sandbox/host_socket.h"

namespace zelvik::sandbox {

// What a container needs from this computer. Closed when the container is gone, possibly by two threads at once.
struct SessionFiles {
    std::shared_ptr<containers::WorktreeProjection> projection;
    std::unique_ptr<HostSocket> socket;
    std::optional<TemporaryPath> record;

    void close(Log&);
};

// Used by one task at a time. Destroying it closes it.
class sandboxSession {
public:
    struct Container {
        containers::Client const& client;
        containers::ShutdownRegistry& registry;
        Log& log;
        std::string name;
        agentcli::ToolTask task; // without its text
        std::vector<std::string> toolOptions;
        std::shared_ptr<SessionFiles> files;
        std::function<bool()> isUsedUp; // see ModelAccess
        std::shared_ptr<std::atomic<SteadyTime>> lastRequest;
    };
    explicit sandboxSession(Container container)
        : container_(std::move(container))
    {
    }
    sandboxSession(sandboxSession const&) = delete;
    ~sandboxSession() { Close(); }

    // Runs the coding tool on the task until it exits. `onLine` gets each line of its output. The error ends with the
    // last lines. When the context ends, the whole container does.
    Result<> RunTask(Context const&, std::string const& prompt, containers::LineCallback const& onLine);

    // When the tool has last asked its model, or got the end of the answer.
    SteadyTime lastRequest() const { return *container_.lastRequest; }

    // Stops and removes the container. After that, nothing in it can change the worktree any more.
    void stop();

    void Close(); // stop(), and removes the container's files

private:
    Container const container_;
    bool stopped_ = false;
};

} // namespace zelvik::sandbox
