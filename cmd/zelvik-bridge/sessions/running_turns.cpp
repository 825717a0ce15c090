#include "sessions/running_turns.h"

namespace zelvik::sessions {

using namespace std::chrono_literals;

namespace {

constexpr auto interruptTimeout = 5s;
constexpr auto endTimeout = 3s;

std::string nameOf(runtime::TurnKey const& key)
{
    return fmt::format("{}/{}/{}/{}", key.scope.TenantID, key.scope.UserID, key.sessionId, key.segmentId);
}

} // namespace

void RunningTurn::begin(Provider provider)
{
    std::lock_guard lock(mutex_);
    provider_ = std::move(provider);
}

void RunningTurn::stop(std::string_view segmentId)
{
    isStopped_ = true;
    if (!started_.closed())
        cancel();
    std::unique_lock lock(mutex_);
    auto const provider = provider_;
    lock.unlock();
    // Also a provider that still opens the session: it ends a process that doesn't answer.
    if (provider && provider->Interrupt(Context::background().withTimeout(interruptTimeout), segmentId))
        (void)ended_.pop(Context::background().withTimeout(endTimeout));
    cancel();
}

TurnEnd RunningTurn::outcome(Context const& context, Result<> const& read, bool hasFinalStatus) const
{
    if (hasFinalStatus && (read || isStopped_ || context.ended()))
        return TurnEnd::Reported;
    if (isStopped_) // also if the daemon ends before the provider has reacted
        return TurnEnd::Interrupted;
    if (context.cancelled())
        return TurnEnd::CutOff;
    return context.deadlineExceeded() ? TurnEnd::Interrupted : TurnEnd::Failed;
}

std::shared_ptr<RunningTurn> RunningTurns::add(runtime::TurnKey const& key, Context const& context)
{
    auto const turn = std::make_shared<RunningTurn>(context);
    turns_.replace(nameOf(key), turn);
    return { turn.get(), [this, turn, name = nameOf(key)](RunningTurn*) {
                turn->markEnded();
                turns_.remove(name, *turn);
            } };
}

std::shared_ptr<RunningTurn> RunningTurns::find(runtime::TurnKey const& key) const
{
    return turns_.find(nameOf(key));
}

} // namespace zelvik::sessions
