// Clones of the repositories that are connected to a project in the cloud.
#pragma once

#include "base/keyed_lock.h"
#include "platform/files.h"

namespace zelvik::containers {

// Thread-safe.
class WorkspaceManager {
public:
    explicit WorkspaceManager(Path root)
        : root_(std::move(root))
    {
    }

    // Clones the repository, or fetches into the clone that is there, and returns its folder. With a branch, the clone
    // is reset to that branch of origin, and local changes are lost. The token is for this call only and isn't saved in
    // the clone. Errors contain no address or secret.
    Result<Path> CloneOrUpdate(
        Context const&, std::string const& repoURL, std::string const& branch, std::string const& token);

private:
    Path const root_;
    KeyedLock clones_; // by their folder's name
};

} // namespace zelvik::containers
