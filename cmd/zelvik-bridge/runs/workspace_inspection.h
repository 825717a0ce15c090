// What a finished run has left in its worktree, for the cloud to compare before it continues the run.
#pragma once

#include "runs/run_record.h"

namespace zelvik::runs {

struct WorkspaceInspection {
    std::string report;      // JSON
    std::string fingerprint; // changes with every file, the index and the commit
};

// Only for a run that is stopped or done and has a worktree. Reads at most 256 MiB of files.
Result<WorkspaceInspection> inspectAutomationWorkspace(Context const&, RunRecord const&);

} // namespace zelvik::runs
