// Continues the turns that were running when the daemon stopped. Their events go to the ledger only; pages read them
// through the replay route.
#pragma once

#include "sessions/turn.h"

namespace zelvik::sessions {

// Claims up to 25 recovering turns of the signed-in user, starts a task for each, and returns their number.
std::size_t resumeRecoveringAIRuntimeTurns(TurnEnvironment const&, ConfigStore const&, Tasks&);

} // namespace zelvik::sessions
