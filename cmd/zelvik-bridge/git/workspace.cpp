#include "git/workspace.h"

#include "base/text.h"

#include <algorithm>

namespace zelvik::git {

Result<> validateWorkspace(std::string const& path)
{
    std::error_code failure;
    auto const status = std::filesystem::status(path, failure);
    if (!std::filesystem::exists(status))
        return fail("workspace not found: {}", path);
    if (!std::filesystem::is_directory(status))
        return fail("workspace is not a directory: {}", path);
    return {};
}

std::string workspaceKey(Path const& path)
{
    std::error_code failure;
    auto const absolute = std::filesystem::absolute(path, failure).lexically_normal();
    auto resolved = std::filesystem::weakly_canonical(absolute, failure);
    if (failure)
        resolved = absolute;
    return text::toLowerUnicode(text::trimRight(resolved.native(), "/"));
}

bool sameWorkspacePath(Path const& left, Path const& right)
{
    return !left.empty() && !right.empty() && workspaceKey(left) == workspaceKey(right);
}

Result<std::string> gitCurrentBranch(Context const& context, Path const& folder)
{
    auto const output = gitRun(context, folder, { "rev-parse", "--abbrev-ref", "HEAD" });
    if (!output)
        return fail(withGitMessage(output.error()));
    auto const branch = text::trim(*output);
    if (branch.empty() || branch == "HEAD")
        return fail("detached HEAD; check out a branch first");
    return std::string(branch);
}

bool hasBranch(Context const& context, Path const& folder, std::string_view branch)
{
    return gitRun(context, folder, { "rev-parse", "--verify", "--quiet", fmt::format("refs/heads/{}", branch) })
        .has_value();
}

Result<> excludeFromGit(Context const& context, Path const& folder, std::string_view pattern)
{
    auto const output = TRY(gitRun(context, folder, { "rev-parse", "--git-path", "info/exclude" }));
    auto const path = text::trim(output);
    if (path.empty())
        return fail("git exclude path is empty");
    Path const file = folder / path; // an absolute path replaces the folder

    auto content = readFile(file);
    if (!content && !content.error().is(Cause::NotFound))
        return fail(content.error());
    std::string const old = content.value_or("");
    auto const lines = text::split(old, '\n');
    if (std::ranges::any_of(lines, [&](std::string_view line) { return text::trim(line) == pattern; }))
        return {};
    TRY(makeFolder(file.parent_path(), Access::Ordinary));
    return replaceFile(file, fmt::format("{}\n{}\n", old, pattern), Access::Ordinary);
}

} // namespace zelvik::git
