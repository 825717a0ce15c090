#include "git/branches.h"

#include "base/number.h"
#include "base/text.h"
#include "git/workspace.h"

#include <algorithm>
#include <map>
#include <tuple>

namespace zelvik::git {

namespace {

constexpr std::string_view localPrefix = "refs/heads/";
constexpr std::string_view remotePrefix = "refs/remotes/origin/";

// One branch in a checkout: local, or of origin.
struct branchRef {
    std::string name;
    std::int64_t committed = 0; // Unix seconds
    bool local = false;
};

// "<time>\t<ref>"; without a name for other refs.
branchRef parseBranchRef(std::string_view line)
{
    auto const tab = line.find('\t');
    if (tab == std::string_view::npos)
        return {};
    auto ref = text::trim(line.substr(tab + 1));
    branchRef branch;
    branch.local = ref.starts_with(localPrefix);
    if (!branch.local && (!ref.starts_with(remotePrefix) || ref == "refs/remotes/origin/HEAD"))
        return {};
    branch.name = ref.substr((branch.local ? localPrefix : remotePrefix).size());
    branch.committed = text::toNumber<decltype(branch.committed)>(text::trim(line.substr(0, tab))).value_or(0);
    return branch;
}

} // namespace

Result<RemoteBranches> listRemoteBranches(Context const& context, Path const& checkout)
{
    auto const output = gitRun(context, checkout,
        { "for-each-ref", "--sort=refname", "--sort=-committerdate", "--format=%(refname:strip=3)",
            "refs/remotes/origin" });
    if (!output)
        return fail("list branches: {}", gitMessage(output.error()));
    RemoteBranches branches;
    for (auto const line : text::split(*output, '\n')) {
        if (auto const name = text::trim(line); !name.empty() && name != "HEAD")
            branches.names.emplace_back(name);
    }
    if (auto const head = gitRun(context, checkout, { "symbolic-ref", "--short", "refs/remotes/origin/HEAD" })) {
        auto name = text::trim(*head);
        if (name.starts_with("origin/"))
            name.remove_prefix(7);
        branches.defaultBranch = name;
    }
    return branches;
}

Result<std::vector<std::string>> listWorkspaceBranches(Context const& context, Path const& checkout)
{
    auto const output = TRY(gitRun(context, checkout,
        { "for-each-ref", "--format=%(committerdate:unix)%09%(refname)", "refs/heads", "refs/remotes/origin" }));
    std::map<std::string, branchRef> byName;
    for (auto const line : text::split(output, '\n')) {
        auto branch = parseBranchRef(line);
        if (branch.name.empty())
            continue;
        auto& held = byName[branch.name];
        if (held.name.empty() || std::tie(held.local, held.committed) < std::tie(branch.local, branch.committed))
            held = std::move(branch);
    }
    std::vector<branchRef> branches;
    for (auto& [name, branch] : byName)
        branches.push_back(std::move(branch));
    std::ranges::stable_sort(branches, std::greater(), &branchRef::committed);
    std::vector<std::string> names;
    for (auto& branch : branches)
        names.push_back(std::move(branch.name));
    return names;
}

Result<std::string> keepCommit(
    Context const& context, Path const& repository, std::string_view name, std::string_view commit)
{
    auto const wanted = fmt::format("{}-{}", name, commit.substr(0, 8));
    auto branch = wanted;
    for (int number = 2; hasBranch(context, repository, branch); ++number)
        branch = fmt::format("{}-{}", wanted, number);
    auto const kept = gitRun(context, repository, { "branch", "--no-track", branch, std::string(commit) });
    if (!kept)
        return fail(withGitMessage(kept.error()).within("keep the commits of " + std::string(name)));
    return branch;
}

Result<std::string> keepUniqueCommit(Context const& context, Path const& repository, std::string_view name,
    std::string_view commit, std::string_view leavingRef)
{
    auto const holders = TRY(gitRun(context, repository,
        { "for-each-ref", "--count=2", "--format=%(refname)", "--contains", std::string(commit), "refs/heads",
            "refs/remotes", "refs/tags" }));
    if (text::trim(holders) != leavingRef)
        return std::string();
    return keepCommit(context, repository, name, commit);
}

} // namespace zelvik::git
