#include "runs/worktree_commit.h"

#include "base/text.h"
#include "git/git.h"
#include "runs/run_store.h"

namespace zelvik::runs {

namespace {

constexpr std::string_view agentName = "Zelvik Agent";
constexpr std::string_view agentAddress = ZELVIK_AGENT_EMAIL; // set at build time

// A git process that was killed together with the coding tool leaves the index locked. Returns true if it is free now.
// In the user's own checkout the lock may belong to the user.
bool unlockIndex(Context const& context, Path const& worktree)
{
    auto const record = readRunRecord(worktree);
    if (!record || record->Location == RunLocation::checkout)
        return false;
    auto const lock = git::gitRun(context, worktree, { "rev-parse", "--git-path", "index.lock" });
    std::error_code failure;
    return lock && std::filesystem::remove(worktree / text::trim(*lock), failure);
}

} // namespace

Result<> commitWorktree(Context const& context, Path const& worktree, std::string const& message)
{
    auto staged = git::gitRun(context, worktree, { "add", "-A" });
    if (!staged && unlockIndex(context, worktree))
        staged = git::gitRun(context, worktree, { "add", "-A" });
    if (!staged)
        return fail("stage code-agent worktree: {}: {}", staged.error().text(), git::gitMessage(staged.error()));
    auto const changed = TRY(within(
        "inspect staged code-agent changes", git::gitRun(context, worktree, { "diff", "--cached", "--name-only" })));
    if (text::isBlank(changed))
        return {};

    std::vector<std::string> environment;
    for (std::string_view const role : { "AUTHOR", "COMMITTER" }) {
        environment.push_back(fmt::format("GIT_{}_NAME={}", role, agentName));
        environment.push_back(fmt::format("GIT_{}_EMAIL={}", role, agentAddress));
    }
    // --no-verify skips only two of the hooks. The message is not an argument, because those are limited in length.
    auto const committed
        = git::gitRunEnv(context, worktree, { .environment = std::move(environment), .input = message },
            { "-c", fmt::format("user.name={}", agentName), "-c", fmt::format("user.email={}", agentAddress), "-c",
                "commit.gpgSign=false", "-c", "core.hooksPath=/dev/null", "commit", "-F", "-", "--no-verify" });
    if (!committed)
        return fail("commit code-agent worktree: {}: {}", committed.error().text(), git::gitMessage(committed.error()));
    return {};
}

} // namespace zelvik::runs
