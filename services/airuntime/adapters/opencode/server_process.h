// A running `opencode serve` that the bridge has started.
#pragma once

#include "platform/child_process.h"

#include <map>

namespace zelvik {
class Clock;
}

namespace zelvik::airuntime::opencode {

// Where a new server is to listen. Every user of this computer can reach the port, and without a password OpenCode
// would run their commands.
class ServerAddress {
public:
    static Result<ServerAddress> choose(); // a free port of 127.0.0.1 and a random password

    // What makes OpenCode serve there. Its own commands and MCP servers inherit the environment.
    std::vector<std::string> arguments() const;
    std::map<std::string, std::string> environment() const;

    std::string url() const; // with the password: don't log it

private:
    ServerAddress(int port, std::string password)
        : port_(port)
        , password_(std::move(password))
    {
    }

    int port_;
    std::string password_;
};

class ServerProcess {
public:
    // The command has the address's arguments and environment. `logLine` receives the server's standard error; it is
    // optional.
    static Result<std::shared_ptr<ServerProcess>> start(
        Command, ServerAddress const&, std::function<void(std::string_view)> logLine);
    ~ServerProcess() { stop(); }

    std::string const& baseURL() const { return baseURL_; } // with the password: don't log it
    bool hasEnded() const { return alive_.context().ended(); }

    bool runsCommands() const; // also such as no turn waits for

    // Fails with the context's error when that ends first; the server then goes on starting.
    Result<> waitUntilReady(Context const&, Clock&) const;

    // Kills the server and the commands that it runs. stop() also waits for its end.
    void kill() { process_->kill(); }
    void stop();

private:
    explicit ServerProcess(std::string baseURL)
        : baseURL_(std::move(baseURL))
    {
    }

    std::string const baseURL_;
    Cancellation alive_ { Context::background() }; // until the process has exited
    std::unique_ptr<ChildProcess> process_;        // destroyed before what its listeners use
};

} // namespace zelvik::airuntime::opencode
