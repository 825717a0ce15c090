#include "runs/run_diff.h"

#include "base/text.h"
#include "git/workspace.h"

namespace zelvik::runs {

Result<> finalizeDiff(Context const& context, Worktrees& worktrees, codeAgentRun& run, std::string const& baseBranch,
    std::function<void(std::string_view)> const& emit)
{
    TRY(worktrees.reconcileRunWorktreeBranch(context, run, baseBranch));
    Path const folder = run.record().runDir();
    auto const range = git::resolveBase(context, folder, baseBranch) + "...HEAD";
    auto const stat = git::gitRun(context, folder, { "diff", range, "--stat" });
    auto const names = git::gitRun(context, folder, { "diff", range, "--name-only" });
    run.change([&](RunRecord& record) {
        if (stat)
            record.DiffStat = text::trim(*stat);
        record.Files.clear();
        for (auto const line : text::split(names.value_or(""), '\n')) {
            if (!text::isBlank(line))
                record.Files.emplace_back(text::trim(line));
        }
    });

    auto const record = run.record();
    emit(fmt::format("\nProposed changes on branch {}:\n", record.Branch));
    emit(record.DiffStat.empty() ? "(no committed changes; working-tree edits remain on the branch)\n"
                                 : record.DiffStat + "\n");
    emit("\nReview the branch and open a pull request to promote it. The agent does not push or merge.\n");
    return {};
}

} // namespace zelvik::runs
