#include "runs/run_work.h"

#include "runs/run_diff.h"
#include "runs/worktree_commit.h"

namespace zelvik::runs {

Result<> saveRunWork(codeAgentRun& run)
{
    auto const record = run.record();
    if (record.WorktreeDir.empty())
        return {};
    auto const context = Context::background();
    auto committed = commitWorktree(context, run, "code-agent: " + record.Task);
    run.change([&](RunRecord& changed) { changed.Uncommitted = !committed; });
    finalizeDiff(context, run, record.BaseBranch);
    return committed;
}

bool isCommitted(RunRecord const& record)
{
    auto const hasChanges = hasUncommittedWork(Context::background(), record);
    return hasChanges && !*hasChanges;
}

} // namespace zelvik::runs
