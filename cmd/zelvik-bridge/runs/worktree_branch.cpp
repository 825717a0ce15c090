#include "runs/worktree_branch.h"

#include "base/number.h"
#include "base/text.h"
#include "git/branches.h"
#include "git/workspace.h"
#include "lib/codebranch/codebranch.h"

namespace zelvik::runs {

using git::gitRun;

namespace {

constexpr std::string_view branches = "refs/heads/";

// Whether the branch was created after the run had started. If git keeps no log of it, it counts as the user's.
bool isCreatedByRun(Context const& context, Path const& folder, std::string const& branch, RunRecord const& run)
{
    if (!git::hasBranch(context, folder, branch)) // without a commit yet
        return true;
    auto const log = gitRun(context, folder,
        { "log", "--walk-reflogs", "--date=unix", "--format=%gd", fmt::format("{}{}", branches, branch) });
    if (!log || text::isBlank(*log))
        return false;
    std::string_view oldest = text::tailLines(*log, 1); // "<branch>@{<time>}"
    oldest.remove_prefix(std::min(oldest.rfind('{') + 1, oldest.size()));
    auto const created = text::toNumber<std::int64_t>(text::trimRight(oldest, "}"));
    return created && *created >= std::chrono::floor<std::chrono::seconds>(run.StartedAt.time_since_epoch()).count();
}

// The commit of the branch when it was last checked out in the folder.
std::string commitAtCheckout(
    Context const& context, Path const& folder, std::string const& branch, std::string const& current)
{
    auto const log = gitRun(context, folder, { "log", "--walk-reflogs", "--format=%H %gs", "HEAD" }).value_or("");
    for (auto const line : text::split(log, '\n')) {
        if (line.contains(" checkout: moving from ") && line.ends_with(" to " + branch))
            return std::string(line.substr(0, line.find(' ')));
    }
    return current;
}

// With git's message if it fails.
Result<std::string> tryGit(Context const& context, Path const& folder, std::vector<std::string> arguments)
{
    auto output = gitRun(context, folder, std::move(arguments));
    return output ? output : fail(git::withGitMessage(output.error()));
}

bool isAncestor(Context const& context, Path const& folder, std::string const& older, std::string const& newer)
{
    return gitRun(context, folder, { "merge-base", "--is-ancestor", older, newer }).has_value();
}

} // namespace

Result<RunBranch> returnToRunBranch(Context const& context, Path const& folder, RunRecord const& run)
{
    std::string current; // empty if HEAD is detached
    if (auto const head = gitRun(context, folder, { "symbolic-ref", "--quiet", "HEAD" }))
        current = text::trim(*head).substr(branches.size());
    bool const isReserved = current == text::trim(run.BaseBranch) || codebranch::isProtectedBranch(current);
    if (current == run.Branch || (!current.empty() && !isReserved && isCreatedByRun(context, folder, current, run)))
        return RunBranch { current };

    auto const head = TRY(tryGit(context, folder, { "rev-parse", "HEAD" }));
    std::string const commit(text::trim(head));
    auto const before = current.empty() ? "" : commitAtCheckout(context, folder, current, commit);
    auto const ownRef = fmt::format("{}{}", branches, run.Branch);
    bool const hasOwnBranch = git::hasBranch(context, folder, run.Branch);

    std::vector<std::string> newCommits { "rev-list", "--max-count=1", commit, "--not", "--remotes" };
    newCommits.push_back(current.empty() ? "--branches" : before);
    if (hasOwnBranch)
        newCommits.push_back(ownRef);
    bool const hasNewCommits = !text::isBlank(TRY(tryGit(context, folder, std::move(newCommits))));

    // Git takes the changed files along, unless the run's branch has other versions of them.
    auto branch = run.Branch;
    if (hasNewCommits || !hasOwnBranch || !gitRun(context, folder, { "checkout", branch, "--" })) {
        if (!hasOwnBranch || isAncestor(context, folder, ownRef, commit))
            TRY(tryGit(context, folder, { "update-ref", ownRef, commit }));
        else
            branch = TRY(git::keepCommit(context, folder, branch, commit));
        TRY(tryGit(context, folder, { "symbolic-ref", "HEAD", fmt::format("{}{}", branches, branch) }));
        (void)gitRun(context, folder, { "rebase", "--quit" }); // an interrupted one would refer to the old branch
    }
    if (!current.empty() && before != commit)
        TRY(tryGit(context, folder, { "update-ref", fmt::format("{}{}", branches, current), before, commit }));
    return RunBranch { branch, isReserved ? current : "" };
}

} // namespace zelvik::runs
