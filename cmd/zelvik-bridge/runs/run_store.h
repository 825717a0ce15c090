// The folder that holds the worktrees of the runs, and the record (run.json) in each of them.
#pragma once

#include "core/config_file.h"
#include "runs/registry.h"

namespace zelvik::runs {

// Thread-safe.
class RunStore {
public:
    explicit RunStore(ConfigStore const& config, Clock const& clock = systemClock())
        : config_(config)
        , clock_(clock)
    {
    }

    Path worktreesFolder() const;

    // Saves the record in the run's working folder. A project's own run.json is left alone: then nothing is saved,
    // which is not an error.
    Result<> persistRunManifest(codeAgentRun const&);

    // Ends the run with the error and saves the record if possible.
    void persistRunFailure(codeAgentRun&, Error const&);

    // Adds the runs of earlier processes. A coding tool can edit the records, so only those that name their own folder
    // count. Runs that finished more than 14 days ago are deleted, unless their folder belongs to a conversation.
    void restoreCodeAgentRuns(codeAgentRegistry&);

    // Deletes the run's worktree; its branch stays. Fails if the folder is still there afterwards. Refuses any folder
    // that is not a worktree of its own.
    Result<> removeWorktree(RunRecord const&);

private:
    ConfigStore const& config_;
    Clock const& clock_;
    std::mutex saving_; // held while a record is written, so that an older one never replaces a newer one
};

// The record in a run's working folder, if it names that folder.
std::optional<RunRecord> readRunRecord(Path const& folder);

} // namespace zelvik::runs
