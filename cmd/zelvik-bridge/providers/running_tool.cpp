#include "providers/running_tool.h"

#include <algorithm>

namespace zelvik::providers {

using namespace airuntimeprotocol;
using namespace std::chrono_literals;

namespace {

constexpr Duration answerTimeout = 10s; // a tool that is only starting can need some seconds
constexpr Duration returnTimeout = 1s;  // for a call whose context has ended
constexpr Duration idleCheckInterval = 1min;

} // namespace

Result<RunningTool::Tool> RunningTool::ensure(Context const& context)
{
    auto const starting = TRY(starting_.acquire(context, {}));
    watchIdleTime();
    if (lifetime_.cancelled())
        return fail(errManagedProviderClosed);
    auto const tool = current();
    if (tool && tool->IsUsable())
        return tool;

    if (tool)
        (void)tool->Close();
    auto started = start_();
    std::lock_guard lock(mutex_);
    tool_ = started.value_or(nullptr);
    return started;
}

RunningTool::Tool RunningTool::current() const
{
    std::lock_guard lock(mutex_);
    return tool_;
}

bool RunningTool::isStarted() const
{
    std::lock_guard lock(mutex_);
    return isStarted_;
}

Result<SessionHandle> RunningTool::startTurn(Tool const& tool, Start start, Context const& context,
    ExecutionRequest const& request, std::shared_ptr<void> const& use)
{
    {
        std::lock_guard lock(mutex_);
        std::erase_if(turns_, [](auto const& turn) { return turn.second.expired(); });
        turns_[request.SegmentID] = use;
    }
    auto const started = std::make_shared<Result<SessionHandle>>(fail(errManagedProviderClosed));
    bool const hasReturned = returns(context, [=] { *started = ((*tool).*start)(context, request); });
    auto handle = hasReturned ? std::move(*started) : fail(context.check().error());
    if (!handle && (handle.error().is(Cause::DeadlineExceeded) || context.ended()))
        endUnresponsive(tool, request.SegmentID, hasReturned);
    return handle;
}

Result<> RunningTool::endTurn(Tool const& tool, End end, Context const& context, std::string_view segmentId)
{
    auto const limited = context.withTimeout(answerTimeout);
    auto const outcome = std::make_shared<Result<>>(fail(errManagedProviderClosed));
    bool const hasReturned
        = returns(limited, [=, segment = std::string(segmentId)] { *outcome = ((*tool).*end)(limited, segment); });
    auto const ended = hasReturned ? *outcome : limited.check();
    if (!ended && ended.error().is(Cause::DeadlineExceeded))
        endUnresponsive(tool, segmentId, false);
    return ended;
}

// Whether the call returns by the end of its context. It runs in a task of its own, because a tool that doesn't read
// its input blocks its caller. Closing the adapter ends such a call.
bool RunningTool::returns(Context const& context, std::function<void()> callOfTool)
{
    auto const calling = tasks_.start("calling " + name_, [call = std::move(callOfTool)](Context const&) { call(); });
    return calling.join(context) || calling.join(Context::background().withTimeout(returnTimeout));
}

// Ends a tool that has left a call about this segment without an answer, unless another segment has a turn in it. One
// that was only given too little time is asked for its models first. The next turn waits for the outcome.
void RunningTool::endUnresponsive(Tool const& tool, std::string_view segmentId, bool askFirst)
{
    {
        std::lock_guard lock(mutex_);
        turns_.erase(std::string(segmentId)); // given up, though its reader may not have left yet
        if (!std::ranges::all_of(turns_, [](auto const& turn) { return turn.second.expired(); }))
            return;
    }
    tasks_.start("ending " + name_, [=, this](Context const& task) {
        auto const starting = starting_.acquire(task, {});
        if (!starting || current() != tool)
            return;
        auto const limited = task.withTimeout(answerTimeout);
        if (askFirst && returns(limited, [=] { (void)tool->Describe(limited); }) && !limited.ended())
            return;
        if (!task.ended())
            (void)tool->Close();
    });
}

// Call it with starting_ held, before the tool is started.
void RunningTool::watchIdleTime()
{
    std::lock_guard lock(mutex_);
    if (std::exchange(isStarted_, true))
        return;
    usage_->touch();
    tasks_.start("ending " + name_ + " when nobody uses it", [this](Context const& context) {
        while (clock_.sleep(context, idleCheckInterval) && !endIfIdle(context)) { }
    });
}

bool RunningTool::endIfIdle(Context const& context)
{
    if (!usage_->isIdle())
        return false;
    auto const starting = starting_.acquire(context, {}); // a turn that starts now waits, and starts the tool again
    std::unique_lock lock(mutex_);
    if (!starting || !usage_->isIdle())
        return false;
    isStarted_ = false; // first, so that no refresh begins that needs the process
    auto const tool = tool_;
    lock.unlock();
    if (!tool || tool->EndIdleProcess())
        return true;
    lock.lock();
    isStarted_ = true;
    return false;
}

Result<> RunningTool::close()
{
    auto const starting = starting_.acquire(Context::background(), {}); // so that its process is closed too
    auto const tool = current();
    return tool ? tool->Close() : Result<>();
}

} // namespace zelvik::providers
