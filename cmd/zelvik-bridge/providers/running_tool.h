// The process of a coding tool, behind the adapter that drives it. It is started when somebody needs it, and ended
// after five minutes without use, or when it doesn't answer.
#pragma once

#include "base/keyed_lock.h"
#include "base/tasks.h"
#include "base/usage.h"
#include "lib/airuntimeprotocol/adapter.h"

#include <map>
#include <mutex>

namespace zelvik::providers {

inline constexpr ErrorKind errManagedProviderClosed { "managed provider is closed" };

class RunningTool {
public:
    using Tool = std::shared_ptr<airuntimeprotocol::Adapter>;

    // `start` makes the adapter and starts the process that it needs. Nothing is started after the lifetime has ended.
    RunningTool(std::string name, std::function<Result<Tool>()> start, Context lifetime, Tasks& tasks, Clock& clock)
        : name_(std::move(name))
        , start_(std::move(start))
        , lifetime_(std::move(lifetime))
        , tasks_(tasks)
        , clock_(clock)
        , usage_(std::make_shared<Usage>(clock))
    {
    }

    Result<Tool> ensure(Context const&); // starts it unless it runs
    Tool current() const;                // null if there is none
    bool isStarted() const;              // and not ended since for being idle

    // As long as a copy of the result exists, the process isn't idle.
    std::shared_ptr<void> use() { return Usage::hold(usage_); }

    // Starts or resumes a turn, which lasts until the last copy of `use` is gone.
    using Start = Result<airuntimeprotocol::SessionHandle> (airuntimeprotocol::Adapter::*)(
        Context const&, airuntimeprotocol::ExecutionRequest const&);
    Result<airuntimeprotocol::SessionHandle> startTurn(Tool const&, Start, Context const&,
        airuntimeprotocol::ExecutionRequest const&, std::shared_ptr<void> const& use);

    // Interrupts or stops a turn. Without an answer the process is ended, unless another segment has a turn in it.
    using End = Result<> (airuntimeprotocol::Adapter::*)(Context const&, std::string_view segmentId);
    Result<> endTurn(Tool const&, End, Context const&, std::string_view segmentId);

    Result<> close(); // after the lifetime has ended; waits for a start in progress

private:
    bool returns(Context const&, std::function<void()> callOfTool);
    void endUnresponsive(Tool const&, std::string_view segmentId, bool askFirst);
    void watchIdleTime();
    bool endIfIdle(Context const&);

    std::string const name_;
    std::function<Result<Tool>()> const start_;
    Context const lifetime_;
    Tasks& tasks_;
    Clock& clock_;
    std::shared_ptr<Usage> const usage_; // held by every turn until its events have been read

    KeyedLock starting_;       // held while the tool is started or ended; taken before mutex_
    mutable std::mutex mutex_; // guards what follows
    Tool tool_;                // set with both locks held
    bool isStarted_ = false;
    std::map<std::string, std::weak_ptr<void>> turns_; // by segment
};

} // namespace zelvik::providers
