// Shows a git worktree in a container. Programs there can change its files and read the repository's history. They
// can't change the repository, which could make git run their commands on this computer, and they don't see its
// configuration, which can contain passwords.
#pragma once

#include "containers/engine.h"

#include <memory>

namespace zelvik::containers {

class WorktreeProjection {
public:
    explicit WorktreeProjection(Path temporary)
        : temporary_(std::move(temporary))
    {
    }
    WorktreeProjection(WorktreeProjection const&) = delete;
    ~WorktreeProjection() { (void)Close(); }

    std::string const Workdir = "/workspace";
    std::vector<Mount> Mounts;
    std::vector<std::string> Env; // "NAME=value"

    Path const& temporaryFolder() const { return temporary_; }

    // Removes the temporary files that are mounted. Call it when the container is gone; a second call does nothing.
    Result<> Close();

private:
    Path const temporary_;
};

Result<std::shared_ptr<WorktreeProjection>> ProjectWorktree(Path const& worktree);

} // namespace zelvik::containers
