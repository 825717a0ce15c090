// Makes one daemon the owner of the data folder. Only the owner recovers and cleans up what earlier daemons have left:
// to any other one, the running turns, runs and containers of the owner would look abandoned.
#pragma once

#include "base/log.h"
#include "base/tasks.h"
#include "platform/files.h"

namespace zelvik {

class DataFolderLock {
public:
    // Waits a moment for a daemon that is just ending. Returns false if another one goes on using the folder, and logs
    // it. The lock is then taken as soon as it is free, so that no later daemon takes this one's work for abandoned.
    bool acquire(Path const& folder, Tasks&, Log&);

private:
    std::optional<FileLock> lock_; // held until the process ends
};

} // namespace zelvik
