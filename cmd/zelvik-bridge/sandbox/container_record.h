// Notes on disk which containers run, so that a later process can remove those of one that was killed.
#pragma once

#include "containers/engine.h"

namespace zelvik::sandbox {

class ContainerRecord {
public:
    // Create it before the container. `needed` are the temporary folders that the container uses.
    static Result<ContainerRecord> create(Path const& records, std::string container, std::vector<Path> const& needed);

    void remove() const { (void)removeAll(file_); } // when the container is gone

private:
    ContainerRecord(Path file, FileLock lock)
        : file_(std::move(file))
        , lock_(std::move(lock))
    {
    }

    Path file_;
    FileLock lock_; // tells other processes that this one is alive
};

// Removes the recorded containers whose process is gone, and their temporary folders.
void removeLeftContainers(Context const&, Path const& records, containers::Client&);

} // namespace zelvik::sandbox
