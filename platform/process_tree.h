// Looks at the processes that another one has started.
#pragma once

namespace zelvik {

// Whether a process that descends from this one runs in another session. Coding tools put the commands that they run
// into sessions of their own, but not their helpers. False for a process that doesn't exist.
bool hasDescendantInOtherSession(int processId);

} // namespace zelvik
