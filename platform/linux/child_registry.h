// The child processes that must not outlive this program. exitNow() kills those that are still registered.
#pragma once

#include "base/context.h"

#include <functional>

namespace zelvik {

// What a program gets between SIGTERM and SIGKILL. Git removes its lock files then: with one left, nobody could use the
// user's repository.
inline constexpr Duration timeToCleanUp = std::chrono::seconds(2);

// Calls a function that starts a process and returns its id, and registers that id. Fails without calling it once the
// program is exiting.
Result<int> startRegisteredChild(bool killAtOnce, std::function<Result<int>()> const& start);

// Call this before reaping the child: afterwards the id may belong to another process.
void unregisterChild(int processId);

// Ends every registered child with its descendants. Only for the moment before the program exits: from then on the
// two functions above block, so that no thread restarts a child or reports its death as a crash.
void killRegisteredChildren();

} // namespace zelvik
