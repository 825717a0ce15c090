#include "runs/dependencies.h"

#include "base/text.h"
#include "git/workspace.h"
#include "runs/dependency_links.h"
#include "runs/shell_command.h"

#include <algorithm>

namespace zelvik::runs {

namespace {

bool isDependencyManifest(std::string_view path)
{
    return text::isOneOf(path.substr(path.rfind('/') + 1),
        { "package.json", "pnpm-lock.yaml", "yarn.lock", "package-lock.json", "go.mod", "go.sum", "Cargo.toml",
            "Cargo.lock", "pyproject.toml", "requirements.txt" });
}

// The paths are separated by zero bytes, because git quotes unusual names otherwise.
bool listsDependencyManifest(std::string_view paths)
{
    return std::ranges::any_of(text::split(paths, '\0'), isDependencyManifest);
}

} // namespace

bool dependencyManifestsDifferFromBase(Context const& context, Path const& source, std::string const& baseBranch)
{
    auto const base = git::resolveBase(context, source, baseBranch);
    auto const changed = git::gitRun(context, source, { "diff", "--name-only", "-z", base, "--" });
    return !changed || listsDependencyManifest(*changed);
}

bool manifestChangedOnBranch(Context const& context, Path const& worktree, std::string const& baseBranch)
{
    auto const base = git::resolveBase(context, worktree, baseBranch);
    auto const changed = git::gitRun(context, worktree, { "diff", base + "...HEAD", "--name-only", "-z" });
    return changed && listsDependencyManifest(*changed);
}

std::string installCommandFor(Path const& worktree)
{
    if (fileExists(worktree / "package.json"))
        return fmt::format("{} install", detectNodePM(worktree));
    if (fileExists(worktree / "go.mod"))
        return "go mod download";
    if (fileExists(worktree / "Cargo.toml"))
        return "cargo fetch";
    if (fileExists(worktree / "requirements.txt"))
        return "pip install -r requirements.txt";
    return {};
}

DependencyInstall prepareWorktreeDependencies(
    Context const& context, Path const& source, Path const& worktree, std::string const& baseBranch)
{
    if (!dependencyManifestsDifferFromBase(context, source, baseBranch))
        return {};
    unlinkDepDirs(context, source, worktree);
    auto command = installCommandFor(worktree);
    if (command.empty())
        return {};
    auto result = runShellCommand(context, worktree, command);
    return { std::move(command), std::move(result.output), true, result.ok };
}

} // namespace zelvik::runs
