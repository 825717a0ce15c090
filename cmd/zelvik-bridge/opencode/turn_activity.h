// What the events of a task have shown, and when the last sign of life was.
#pragma once

#include "base/clock.h"

#include <mutex>
#include <set>
#include <string>
#include <string_view>

namespace zelvik::opencode {

// Thread-safe.
class opencodeEventStats {
public:
    explicit opencodeEventStats(Clock const& clock);

    // A meaningful event is a sign of life.
    void countEvent(std::string_view type, bool isMeaningful);
    void countText(std::size_t bytes);
    void beginTurn(); // counts as a sign of life

    // While a tool runs, the task doesn't count as idle: a build can be silent for long.
    void setToolRunning(std::string const& partID, bool);
    void forgetTools(); // that are known to run

    // While such an object exists, the user is being asked, and the task doesn't count as idle.
    class WaitingForUser {
    public:
        explicit WaitingForUser(opencodeEventStats& stats);
        WaitingForUser(WaitingForUser const&) = delete;
        ~WaitingForUser();

    private:
        opencodeEventStats& stats_;
    };

    Duration idleTime() const; // since the last sign of life

    std::string summary() const; // for logs and messages

private:
    Clock const& clock_;
    mutable std::mutex mutex_; // guards the fields below
    std::int64_t total_ = 0;
    std::int64_t meaningful_ = 0;
    std::size_t deltaBytes_ = 0;
    std::string lastType_ = "none";
    SteadyTime activity_;
    int waiting_ = 0;
    std::set<std::string> runningTools_;
};

} // namespace zelvik::opencode
