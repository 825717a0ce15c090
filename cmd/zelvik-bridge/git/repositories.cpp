#include "git/repositories.h"

#include "base/text.h"
#include "git/remote_url.h"
#include "git/transfer.h"
#include "git/workspace.h"

namespace zelvik::git {

using namespace std::chrono_literals;

namespace {

Result<> runRemotely(Context const& context, Path const& folder, std::vector<std::string> arguments)
{
    return transfer(context, folder, { .environment = nonInteractiveEnvironment() }, std::move(arguments));
}

Error failure(std::string_view operation, Error const& error, std::string_view command)
{
    if (error.is(Cause::DeadlineExceeded))
        return Error(fmt::format("{} timed out; check the connection or credentials and retry", operation),
            Cause::DeadlineExceeded);
    return Error(fmt::format("{} failed: {}", command, gitMessage(error)), error.cause());
}

Result<> refresh(Context const& context, std::string const& url, std::string const& branch, Path const& checkout)
{
    // Only the folder's name, because paths are hidden in messages.
    if (!isCheckoutOf(context, checkout, url))
        return fail("the folder {} belongs to another repository; rename it or choose another destination",
            text::quote(checkout.filename().native()));

    if (auto const fetched = runRemotely(context, checkout, { "fetch", "--progress", "--all", "--prune" }); !fetched)
        return fail(failure("repository refresh", fetched.error(), "git fetch"));
    TRY(refreshRepoRemoteHead(context, checkout));
    if (branch.empty())
        return {};
    // With "--" at the end, the name is never taken for a folder whose changes would be discarded.
    if (auto const changed = replaceFiles(checkout, "checkout", { branch, "--" }); !changed)
        return fail("git checkout {} failed: {}", branch, gitMessage(changed.error()));
    if (auto const pulled = replaceFiles(checkout, "pull", { "--ff-only" }); !pulled)
        return fail(
            "git pull --ff-only {} failed (local branch may have diverged): {}", branch, gitMessage(pulled.error()));
    return {};
}

} // namespace

Result<Path> Repositories::cloneOrUpdateRepo(Context const& context, std::string const& url, std::string const& branch)
{
    auto const folder = checkoutFolder(url);
    return cloneOrUpdateRepoAt(context, url, branch, folder.parent_path(), folder.filename());
}

Result<Path> Repositories::cloneOrUpdateRepoInRoot(
    Context const& context, std::string const& url, std::string const& branch, std::string const& root)
{
    return cloneOrUpdateRepoAt(context, url, branch, text::trim(root), repoSlug(repoLastSegment(url)));
}

Path Repositories::checkoutFolder(std::string_view url) const
{
    return Path(config_.snapshot().local_data_dir) / "repos" / repoSlug(url);
}

Result<Path> Repositories::cloneOrUpdateRepoAt(Context const& context, std::string const& url,
    std::string const& branch, Path const& root, std::string const& name)
{
    if (isUnsafeName(branch))
        return fail("branch name {} is not valid", text::quote(branch));

    auto const operation = TRY(repoOperations_.acquire(context, repoSlug(url)));
    if (!root.is_absolute())
        return fail("the local repository folder must be an absolute path");
    TRY(within("create repos dir", makeFolder(root, Access::Ordinary)));
    auto const checkout = root.lexically_normal() / name;
    std::error_code ignored;
    bool const exists = std::filesystem::exists(checkout / ".git", ignored);
    if (exists) {
        TRY(refresh(context, url, branch, checkout));
    } else {
        auto const cloned = clone(context, { .environment = nonInteractiveEnvironment() }, url, branch, checkout);
        if (!cloned)
            return fail(failure("repository clone", cloned.error(), "git clone"));
    }
    return checkout;
}

Result<> refreshRepoRemoteHead(Context const& context, Path const& checkout)
{
    auto const found = runRemotely(context, checkout, { "remote", "set-head", "origin", "--auto" });
    if (found)
        return {};
    if (found.error().is(Cause::DeadlineExceeded))
        return fail("repository default-branch refresh timed out; check the connection or credentials and retry");
    if (context.ended())
        return fail("repository default-branch refresh was cancelled; retry when the repository is available");
    // Without --no-deref, git would delete the branch that HEAD refers to.
    auto const removed = runRemotely(Context::background().withTimeout(5s), checkout,
        { "update-ref", "--no-deref", "-d", "refs/remotes/origin/HEAD" });
    if (!removed)
        return fail("clear stale repository default branch: {}", gitMessage(removed.error()));
    return {};
}

} // namespace zelvik::git
