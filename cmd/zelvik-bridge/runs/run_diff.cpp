#include "runs/run_diff.h"

#include "base/text.h"
#include "git/workspace.h"

namespace zelvik::runs {
namespace {

// The committed changes since the base. The options keep the user's settings from changing the format.
Result<std::string> diff(
    Context const& context, Path const& folder, std::string_view base, std::vector<std::string> const& options = {})
{
    std::vector<std::string> arguments { "-c", "core.quotePath=false", "diff", "--no-ext-diff", "--no-color",
        "--src-prefix=a/", "--dst-prefix=b/" };
    arguments.insert(arguments.end(), options.begin(), options.end());
    arguments.insert(arguments.end(), { git::resolveBase(context, folder, base) + "...HEAD", "--" });
    return git::gitRun(context, folder, std::move(arguments));
}

} // namespace

Result<> finalizeDiff(Context const& context, Worktrees& worktrees, codeAgentRun& run, std::string const& baseBranch,
    std::function<void(std::string_view)> const& emit)
{
    TRY(worktrees.reconcileRunWorktreeBranch(context, run, baseBranch));
    Path const folder = run.record().runDir();
    auto const stat = diff(context, folder, baseBranch, { "--stat" });
    auto const names = diff(context, folder, baseBranch, { "--name-only" }).value_or("");
    run.change([&](RunRecord& record) {
        if (stat)
            record.DiffStat = text::trim(*stat);
        record.Files.clear();
        for (auto const line : text::split(names, '\n')) {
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

Result<std::string> committedPatch(Context const& context, RunRecord const& record)
{
    auto const base = text::trim(record.BaseBranch);
    return base.empty() ? Result<std::string>("") : diff(context, record.runDir(), base);
}

} // namespace zelvik::runs
