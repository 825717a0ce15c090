// A running `opencode serve` that the bridge has started.
#pragma once

#include "platform/child_process.h"

namespace zelvik {
class Clock;
}

namespace zelvik::airuntime::opencode {

class ServerProcess {
public:
    // The arguments that make OpenCode serve on this port of 127.0.0.1.
    static std::vector<std::string> arguments(int port);

    // `logLine` receives the server's standard error; it is optional.
    static Result<std::shared_ptr<ServerProcess>> start(
        Command, int port, std::function<void(std::string_view)> logLine);
    ~ServerProcess() { stop(); }

    std::string const& baseURL() const { return baseURL_; }
    bool hasEnded() const { return alive_.context().ended(); }

    // Fails with the context's error when that ends first; the server then goes on starting.
    Result<> waitUntilReady(Context const&, Clock&) const;

    // Kills the server and the commands that it runs. stop() also waits for its end.
    void kill() { process_->kill(); }
    void stop();

private:
    explicit ServerProcess(int port);

    std::string const baseURL_;
    Cancellation alive_ { Context::background() }; // until the process has exited
    std::unique_ptr<ChildProcess> process_;        // destroyed before what its listeners use
};

} // namespace zelvik::airuntime::opencode
