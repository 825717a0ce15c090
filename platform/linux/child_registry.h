// The child processes that must not outlive this program. exitNow() kills those that are still registered.
#pragma once

#include "base/result.h"

#include <functional>

namespace zelvik {

// Calls a function that starts a process and returns its id, and registers that id. Fails without calling it once the
// program is exiting.
Result<int> startRegisteredChild(std::function<Result<int>()> const& start);

// Call this before reaping the child: afterwards the id may belong to another process.
void unregisterChild(int processId);

// Kills every registered child with its descendants. Only for the moment before the program exits: from then on the
// two functions above block, so that no thread restarts a child or reports its death as a crash.
void killRegisteredChildren();

} // namespace zelvik
