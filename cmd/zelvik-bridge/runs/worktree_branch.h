// The branch that a coding tool has left checked out.
#pragma once

#include "base/context.h"
#include "platform/files.h"
#include "runs/run_record.h"

namespace zelvik::runs {

struct RunBranch {
    std::string name;      // of the run; checked out now
    std::string forbidden; // the base or a protected branch, if the tool had left that checked out
};

// Makes sure that the next commit in the run's folder goes to a branch of the run: the run's own, one that the tool has
// created, or a new one for commits that belong to neither. Changes in the files stay. If the tool has committed to one
// of the user's branches, these commits go to the run's branch, and the user's is put back where it was when the tool
// checked it out.
Result<RunBranch> returnToRunBranch(Context const&, Path const& folder, RunRecord const&);

} // namespace zelvik::runs
