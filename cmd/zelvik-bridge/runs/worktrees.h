// The folders in which coding tools work. None of these operations changes uncommitted files or loses a commit.
#pragma once

#include "runs/run_store.h"

namespace zelvik::runs {

class Worktrees {
public:
    Worktrees(ConfigStore const& config, RunStore& store)
        : config_(config)
        , store_(store)
    {
    }

    // Gives the run a new worktree on its own branch, as its working folder. The record is saved before the folder is
    // made, so that nothing is left of it if the bridge is killed meanwhile.
    Result<> setupWorktree(Context const&, codeAgentRun&, std::string const& baseBranch);

    // The worktree alone. Replaces a branch of that name; if its commits are nowhere else, they stay on
    // "<branch>-<commit>".
    Result<Path> setupWorktree(Context const&, Path const& source, std::string const& branch,
        std::string const& baseBranch, std::string const& runID);

    // The folder of a conversation, which all its runs share: a worktree, or the source checkout itself if the location
    // is "checkout". Switches to the branch, which is created from the base if it doesn't exist. Refuses to switch when
    // there are uncommitted changes.
    Result<Path> setupThreadWorkspace(Context const&, Path const& source, std::string_view location,
        std::string const& branch, std::string const& baseBranch, std::string_view threadKey);

private:
    ConfigStore const& config_;
    RunStore& store_;
};

// Different for each conversation, source checkout and tenant; the same for each spelling of the checkout's path.
Path threadWorkspaceDir(Path const& worktrees, Path const& source, std::string_view threadKey, std::uint64_t tenantID);

} // namespace zelvik::runs
