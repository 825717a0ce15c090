#include "runs/local_checkout.h"

#include "base/text.h"
#include "git/transfer.h"
#include "git/workspace.h"
#include "runs/nested_repositories.h"

namespace zelvik::runs {

using git::gitRun;

Result<> validThreadBranch(Context const& context, std::string_view branch)
{
    branch = text::trim(branch);
    if (branch.empty())
        return fail("a thread worktree needs a branch name");
    // Git replaces "@{-1}" by the branch that was checked out before.
    auto const name = gitRun(context, {}, { "check-ref-format", "--branch", std::string(branch) });
    TRY(context.check());
    if (!name || text::trim(*name) != branch || git::isUnsafeName(branch))
        return fail("branch name {} is not valid", text::quote(branch));
    return {};
}

Result<std::string> resolveStartPoint(Context const& context, Path const& source, std::string_view baseBranch)
{
    baseBranch = text::trim(baseBranch);
    if (baseBranch.empty())
        return fail("a thread worktree needs a base branch");
    if (auto ref = git::resolveBase(context, source, baseBranch); ref != baseBranch)
        return ref;
    TRY(context.check());
    return fail("base branch {} was not found locally or on origin", text::quote(baseBranch));
}

Result<Path> setupLocalCheckout(
    Context const& context, Path const& source, std::string const& branch, std::string const& baseBranch)
{
    TRY(validThreadBranch(context, branch));
    if (TRY(within("could not inspect the local checkout", hasChanges(context, source))))
        return fail("the local checkout has uncommitted changes; commit or stash them in {} before starting the agent",
            source.native());
    auto const current
        = TRY(within("could not inspect the local checkout branch", git::gitCurrentBranch(context, source)));
    if (current != branch) {
        if (git::hasBranch(context, source, branch)) {
            // The "--" keeps git from taking the branch for a folder of the same name.
            if (auto const changed = git::replaceFiles(source, "checkout", { branch, "--" }); !changed)
                return fail("could not switch the local checkout to {}: {}", text::quote(branch),
                    git::withGitMessage(changed.error()).text());
        } else {
            auto const start = TRY(resolveStartPoint(context, source, baseBranch));
            if (auto const created = git::replaceFiles(source, "checkout", { "--no-track", "-b", branch, start });
                !created)
                return fail("could not create local branch {}: {}", text::quote(branch),
                    git::withGitMessage(created.error()).text());
        }
    }
    return source;
}

} // namespace zelvik::runs
