/*
 * Builds contexts from a stop token and an optional deadline; a child takes the earlier deadline
 * and hears of its parent's cancellation through a callback.
 */
#include "base/context.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>

namespace zelvik {

Context Context::background()
{
    return Context({}, std::nullopt);
}

Context Context::withDeadline(SteadyTime deadline) const
{
    return Context(stop_, deadline_ ? std::min(*deadline_, deadline) : deadline);
}

Result<> Context::check() const
{
    if (cancelled())
        return fail(Error("context canceled", Cause::Cancelled));
    if (deadlineExceeded())
        return fail(Error("context deadline exceeded", Cause::DeadlineExceeded));
    return {};
}

Result<> Context::sleep(Duration duration) const
{
    auto const wake = SteadyClock::now() + duration;
    std::mutex mutex;
    std::condition_variable_any condition;
    std::unique_lock lock(mutex);
    // The predicate stays false, so a spurious wake-up does not end the sleep early.
    condition.wait_until(lock, stop_, deadline_ ? std::min(*deadline_, wake) : wake, [] { return false; });
    return check();
}

// The callback holds a copy of the source, which shares its stop state with the child's token.
Cancellation::Cancellation(Context const& parent)
    : context_(source_.get_token(), parent.deadline())
    , onParentCancel_(parent.stopToken(), [source = source_]() mutable { source.request_stop(); })
{
}

} // namespace zelvik
