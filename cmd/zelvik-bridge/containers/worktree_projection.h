// Shows a git worktree in a container. Programs there can change its files and read the repository, but not write to
// it: otherwise they could make git run commands on this computer.
#pragma once

#include "containers/engine.h"

#include <memory>
#include <mutex>

namespace zelvik::containers {

class WorktreeProjection {
public:
    WorktreeProjection() = default;
    WorktreeProjection(WorktreeProjection&&) = delete;
    ~WorktreeProjection() { (void)Close(); }

    std::string const Workdir = "/workspace";
    std::vector<Mount> Mounts;
    std::vector<std::string> Env; // "NAME=value"

    // Removes the temporary file that the container needed. Call it when the container is gone; repeated calls are
    // harmless.
    Result<> Close();

private:
    friend Result<std::shared_ptr<WorktreeProjection>> ProjectWorktree(Path const&);

    std::mutex mutex_; // guards overlayGit_
    Path overlayGit_;  // stands in for the worktree's ".git" file; empty if there is none
};

Result<std::shared_ptr<WorktreeProjection>> ProjectWorktree(Path const& worktree);

} // namespace zelvik::containers
