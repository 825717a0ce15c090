#include "opencode/turn_activity.h"

namespace zelvik::opencode {

opencodeEventStats::opencodeEventStats(Clock const& clock)
    : clock_(clock)
    , activity_(clock.steadyNow())
{
}

void opencodeEventStats::countEvent(std::string_view type, bool isMeaningful)
{
    std::lock_guard lock(mutex_);
    ++total_;
    lastType_ = type;
    if (!isMeaningful)
        return;
    ++meaningful_;
    activity_ = clock_.steadyNow();
}

void opencodeEventStats::countText(std::size_t bytes)
{
    std::lock_guard lock(mutex_);
    deltaBytes_ += bytes;
}

void opencodeEventStats::beginTurn()
{
    std::lock_guard lock(mutex_);
    activity_ = clock_.steadyNow();
    runningTools_.clear();
}

void opencodeEventStats::setToolRunning(std::string const& partID, bool isRunning)
{
    std::lock_guard lock(mutex_);
    if (isRunning)
        runningTools_.insert(partID);
    else
        runningTools_.erase(partID);
}

void opencodeEventStats::forgetTools()
{
    std::lock_guard lock(mutex_);
    runningTools_.clear();
}

opencodeEventStats::WaitingForUser::WaitingForUser(opencodeEventStats& stats)
    : stats_(stats)
{
    std::lock_guard lock(stats_.mutex_);
    ++stats_.waiting_;
}

opencodeEventStats::WaitingForUser::~WaitingForUser()
{
    std::lock_guard lock(stats_.mutex_);
    --stats_.waiting_;
    stats_.activity_ = stats_.clock_.steadyNow();
}

Duration opencodeEventStats::idleTime() const
{
    std::lock_guard lock(mutex_);
    return waiting_ > 0 || !runningTools_.empty() ? Duration::zero() : clock_.steadyNow() - activity_;
}

std::string opencodeEventStats::summary() const
{
    std::lock_guard lock(mutex_);
    return fmt::format("events={} meaningful={} deltaBytes={} last={}", total_, meaningful_, deltaBytes_, lastType_);
}

} // namespace zelvik::opencode
