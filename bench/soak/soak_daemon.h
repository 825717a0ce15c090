// The daemon that the clients use, through all its restarts.
#pragma once

#include "base/queue.h"
#include "platform/child_process.h"

#include <condition_variable>
#include <mutex>

namespace zelvik::bench {

class SoakDaemon {
public:
    explicit SoakDaemon(Command command)
        : command_(std::move(command))
    {
    }

    // Returns the time until the first reply to /health.
    Result<Duration> start();
    void kill();             // SIGKILL, to the daemon alone
    Result<Duration> stop(); // as the system does at a shutdown; returns the time until its exit

    // One life of the daemon.
    struct Life {
        int number = 0;
        std::string url;
    };
    Result<Life> current(Context const&) const; // waits until there is one
    // False as soon as the daemon is about to end, so that a request can't fail before that for the same reason.
    bool isCurrent(Life const&) const;

    int processId() const { return process_->id(); }

private:
    void setUrl(std::string);

    Command const command_;
    std::unique_ptr<ChildProcess> process_; // only used by the thread that starts and ends it

    mutable std::mutex mutex_; // guards life_
    mutable std::condition_variable_any changed_;
    Life life_; // without an address while no daemon runs
};

} // namespace zelvik::bench
