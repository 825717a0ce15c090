// Continues the turns that were running when the daemon stopped. Their events go to the ledger only; pages read them
// through the replay route.
#pragma once

#include "base/queue.h"
#include "sessions/turn.h"

#include <atomic>

namespace zelvik::sessions {

class TurnRecovery {
public:
    TurnRecovery(TurnEnvironment const&, ConfigStore const&, Log&);

    // Continues the signed-in user's turns, at most 25 at once, and further ones as these end.
    void start();

    // After a sign-in: continues the turns of that user too. Never waits, and does nothing before start().
    void onSignedIn() { wake_.tryPush(true); }

    // After the environment's context has ended. Returns the names of the tasks that are still running.
    std::vector<std::string> join(Duration timeout) { return tasks_.join(timeout); }

private:
    void resumeRecoveringAIRuntimeTurns();

    TurnEnvironment const& environment_;
    ConfigStore const& config_;
    Log& log_;
    Queue<bool> wake_ { 1 }; // holds a value when there may be turns to continue
    std::atomic<std::int64_t> running_ = 0;
    Tasks tasks_;
};

} // namespace zelvik::sessions
