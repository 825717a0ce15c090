// Looks at the processes that another one has started, and ends those that it has left behind.
#pragma once

#include "platform/files.h"

#include <string>
#include <string_view>

namespace zelvik {

// Whether a process that descends from this one runs in another session. Coding tools put the commands that they run
// into sessions of their own, but not their helpers. False for a process that doesn't exist.
bool hasDescendantInOtherSession(int processId);

// Kills the processes that were started with this environment variable and work in the folder or below it, with their
// descendants. Our own descendants stay. So does any process whose environment or folder we may not read, such as
// another user's.
void killLeftProcesses(Path const& folder, std::string_view variable, std::string_view value);

} // namespace zelvik
