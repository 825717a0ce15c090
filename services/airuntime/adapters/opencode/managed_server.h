// The OpenCode server that the bridge runs itself, shared by all sessions.
#pragma once

#include "base/keyed_lock.h"
#include "platform/child_process.h"
#include "services/airuntime/adapters/opencode/server_lifecycle.h"

#include <map>
#include <mutex>

namespace zelvik {
class Clock;
}

namespace zelvik::airuntime::opencode {

// Makes the command that runs OpenCode with these arguments and additions to its environment. Fails when OpenCode is
// not installed.
using CommandFactory = std::function<Result<Command>(
    std::vector<std::string> arguments, std::map<std::string, std::string> environment)>;

class ManagedServer final : public ServerLifecycle {
public:
    // The server is killed when the lifetime context ends. `logLine` receives its standard error; it is optional.
    ManagedServer(Context lifetime, CommandFactory, std::function<void(std::string_view)> logLine, Clock&);
    ~ManagedServer() override { Close(); }

    // When the context ends during a start, the start goes on and a later call waits for the rest of it.
    Result<ServerInfo> Ensure(Context const&, bool isBusy) override;

    bool CloseIfIdle() override;

    void Close() override; // kills the server and waits for its end

private:
    struct Running;

    Result<std::shared_ptr<Running>> start();
    void stop(std::shared_ptr<Running> const&);
    std::shared_ptr<Running> running() const;

    Context const lifetime_;
    CommandFactory const makeCommand_;
    std::function<void(std::string_view)> const logLine_;
    Clock& clock_;

    KeyedLock ensuring_; // lets one Ensure() work at a time
    mutable std::mutex mutex_;
    std::shared_ptr<Running> running_; // guarded by mutex_
};

} // namespace zelvik::airuntime::opencode
