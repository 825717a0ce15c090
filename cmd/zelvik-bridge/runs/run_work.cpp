#include "runs/run_work.h"

#include "base/text.h"
#include "git/git.h"
#include "runs/run_diff.h"
#include "runs/worktree_commit.h"

namespace zelvik::runs {

Result<> saveRunWork(Worktrees& worktrees, codeAgentRun& run, std::function<void(std::string_view)> const& emit)
{
    auto const record = run.record();
    if (record.WorktreeDir.empty())
        return {};
    auto const context = Context::background();
    auto const committed = commitWorktree(context, record.WorktreeDir, "code-agent: " + record.Task);
    run.change([&](RunRecord& changed) { changed.Uncommitted = !committed; });
    auto const summed = finalizeDiff(context, worktrees, run, record.BaseBranch, emit);
    if (!committed && !summed)
        return fail("{}\n{}", committed.error().text(), summed.error().text());
    return committed ? summed : committed;
}

bool isCommitted(RunRecord const& record)
{
    auto const changes = git::gitRun(Context::background(), record.runDir(),
        { "status", "--porcelain", "--untracked-files=normal", "--ignore-submodules=none" });
    return changes && text::isBlank(*changes);
}

} // namespace zelvik::runs
