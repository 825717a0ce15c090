// One model server: a child process that serves HTTP on a loopback port.
#pragma once

#include "base/clock.h"
#include "platform/child_process.h"

#include <mutex>

namespace zelvik {
class Log;
}

namespace zelvik::llmserver {

// How to start a server, and how to tell that it is ready.
struct ServerLaunch {
    Command command;
    int port = 0;
    std::string basePath; // of all its URLs, if the program can do that; may be empty
    std::string_view readyPath;
    bool require200 = false;   // otherwise any response means ready
    std::string_view notReady; // the start of the error message when it never gets ready
};

// Destroying it kills the process and waits for its exit.
class runningServer {
public:
    // Waits up to 90 s for the server to get ready; the context limits only this wait. A failure leaves no process
    // behind, and its message ends with the last output on standard error. All of that output is copied to the log.
    static Result<std::unique_ptr<runningServer>> spawn(Context const&, ServerLaunch const&, Log&, Clock const&);

    int port() const { return port_; }
    std::string baseURL() const;
    bool isRunning() const; // the process has not exited

private:
    explicit runningServer(ServerLaunch const& launch)
        : port_(launch.port)
        , basePath_(launch.basePath)
    {
    }

    Result<> waitForHTTPReady(Context const&, ServerLaunch const&, Clock const&);
    void keepErrorOutput(std::string_view bytes);
    Error startFailure(std::string_view notReady, Error const& cause);

    int const port_;
    std::string basePath_; // emptied while the server starts, if it doesn't know the option
    std::mutex mutex_;     // guards errorTail_
    std::string errorTail_;
    std::unique_ptr<ChildProcess> process_; // last, because its listener uses the fields above
};

} // namespace zelvik::llmserver
