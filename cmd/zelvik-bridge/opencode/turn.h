// One prompt to OpenCode, in a session of its own.
#pragma once

#include "launch/environment.h"
#include "opencode/event_pump.h"
#include "opencode/model_backend.h"

namespace zelvik::opencode {

// The model gave no sign of life for too long, or did not come to an end. Such a turn may be tried again.
inline constexpr ErrorKind errOpencodeStall { "opencode turn stalled" };

struct TurnSettings {
    Duration idleTimeout;            // without a sign of life: some models think silently for minutes
    std::optional<Duration> timeout; // for the whole prompt
    int attempts;                    // of a task whose turns stall

    // From OPENCODE_IDLE_TIMEOUT_SECS, OPENCODE_PROMPT_TIMEOUT_SECS and OPENCODE_PROMPT_ATTEMPTS. Without the second, a
    // prompt may take as long as the user lets it, like those of the other tools.
    static TurnSettings from(launch::Environment const&);
};

// How often to look whether a turn has been idle for too long.
Duration watchdogInterval(Duration idleTimeout);

// What the turns of a task share.
struct TurnServices {
    airuntime::opencode::ServerClient const& client;
    opencodeBackend const& backend;
    EventPump& events;
    opencodeEventStats& stats;
    Emit const& emit;
    TurnSettings const& settings;
    Tasks& tasks;
    Log& log;
    Clock& clock;
};

// Returns when OpenCode has finished the turn. OpenCode is told to stop a turn that ends in any other way.
Result<> runOpencodeTurn(
    Context const&, TurnServices const&, std::string const& title, std::string const& task, int attempt);

} // namespace zelvik::opencode
