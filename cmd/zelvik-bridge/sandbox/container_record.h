// Notes on disk which containers run, so that a later process can remove those of one that was killed.
#pragma once

#include "containers/engine.h"
#include "platform/temporary_path.h"

namespace zelvik::sandbox {

// Call it before the container is created, and keep the result until it is gone. `needed` are the temporary folders
// that the container uses.
Result<TemporaryPath> recordContainer(Path const& records, std::string container, std::vector<Path> const& needed);

// Removes the recorded containers whose process is gone, and their temporary folders.
void removeLeftContainers(Context const&, Path const& records, containers::Client&);

} // namespace zelvik::sandbox
