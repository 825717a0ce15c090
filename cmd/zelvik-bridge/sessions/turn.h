// Runs one turn of a session on its provider. Every event is stored in the ledger before anyone sees it.
#pragma once

#include "builder/builder_events.h"
#include "sessions/caller.h"
#include "sessions/running_turns.h"
#include "sessions/turn_recorder.h"
#include "sessions/turn_request.h"

namespace zelvik::sessions {

// Gets a turn's events on the thread that runs the turn.
class TurnListener {
public:
    virtual ~TurnListener() = default;

    virtual void onBegin() = 0; // the turn is in the ledger; from now on failures come as events
    virtual void onEvent(airuntimeprotocol::EventEnvelope const&) = 0;
    virtual void onDone() = 0; // not called for a turn that the daemon's shutdown cuts off
};

// What the turns of one daemon share.
struct TurnEnvironment {
    runtime::Runtime& runtime;
    builder::BuilderEvents& builderEvents;
    Log& diagnostics;
    Context untilShutdown; // when it is cancelled, turns return at once and stay "running" for recovery
    Duration timeout = localAIRuntimeTurnTimeout;
    std::shared_ptr<RunningTurns> running = std::make_shared<RunningTurns>();
};

// Returns when the turn has ended, and fails only before onBegin(). The caller's context matters only until then: a
// client that leaves doesn't stop the turn. A known RequestID replays that turn's events and runs nothing.
Result<> runTurn(Context const&, TurnEnvironment const&, Caller const&, std::string const& sessionId,
    localAIRuntimeTurnRequest const&, TurnListener&);

} // namespace zelvik::sessions
