#include "git/workspace.h"

#include "base/keyed_lock.h"
#include "base/text.h"
#include "git/remote_url.h"

#include <algorithm>

namespace zelvik::git {

Result<> checkAnswers(Context const& context, Path const& folder)
{
    auto const limit = context.withTimeout(std::chrono::seconds(10));
    // Git goes there itself: before a program is started in a folder, we look at it.
    (void)gitRun(limit, "/", { "-C", folder.native(), "rev-parse", "--git-dir" });
    TRY(context.check());
    if (limit.ended())
        return fail("{} does not answer; check the drive that it is on", folder.native());
    return {};
}

Result<> validateWorkspace(std::string const& path)
{
    TRY(checkAnswers(Context::background(), path));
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

Path checkoutOf(Path const& folder)
{
    std::error_code failure;
    for (auto top = std::filesystem::weakly_canonical(folder, failure); top.has_relative_path();
         top = top.parent_path()) {
        if (std::filesystem::exists(top / ".git", failure))
            return top;
    }
    return folder;
}

Result<std::string> gitCurrentBranch(Context const& context, Path const& folder)
{
    // The short name would be "heads/<branch>" if there is a tag of the same name.
    auto const output = gitRun(context, folder, { "rev-parse", "--symbolic-full-name", "HEAD" });
    if (!output)
        return fail(withGitMessage(output.error()));
    constexpr std::string_view branches = "refs/heads/";
    auto const head = text::trim(*output);
    if (!head.starts_with(branches))
        return fail("detached HEAD; check out a branch first");
    return std::string(head.substr(branches.size()));
}

bool isCheckoutOf(Context const& context, Path const& folder, std::string_view url)
{
    std::error_code failure;
    if (!std::filesystem::exists(folder / ".git", failure))
        return false; // git would look in the parent folders
    auto const matches = [&](std::vector<std::string> command) {
        auto const origin = gitRun(context, folder, std::move(command));
        return origin && gitRemoteHostPath(*origin) == gitRemoteHostPath(url);
    };
    // They differ if the user's settings replace a part of the address.
    return matches({ "remote", "get-url", "origin" }) || matches({ "config", "--get", "remote.origin.url" });
}

bool isCommit(Context const& context, Path const& folder, std::string_view name)
{
    return gitRun(
        context, folder, { "rev-parse", "--verify", "--quiet", "--end-of-options", fmt::format("{}^{{commit}}", name) })
        .has_value();
}

bool hasBranch(Context const& context, Path const& folder, std::string_view branch)
{
    return isCommit(context, folder, fmt::format("refs/heads/{}", branch));
}

std::string resolveBase(Context const& context, Path const& folder, std::string_view base)
{
    auto const local = fmt::format("refs/heads/{}", base);
    auto const remote = fmt::format("refs/remotes/origin/{}", base);
    for (auto const& ref : { local, remote }) {
        if (isCommit(context, folder, ref))
            return ref;
    }
    return isUnsafeName(base) ? local : std::string(base);
}

static Result<> changeIgnoredFiles(
    Context const& context, Path const& folder, std::function<void(std::string&)> const& change)
{
    auto const output = TRY(gitRun(context, folder, { "rev-parse", "--git-path", "info/exclude" }));
    auto const path = text::trim(output);
    if (path.empty())
        return fail("git exclude path is empty");
    Path const file = folder / path; // an absolute path replaces the folder
    TRY(makeFolder(file.parent_path(), Access::Ordinary));

    // Runs of the same repository may start at the same time.
    static KeyedLock files;
    auto const changing = TRY(files.acquire(context, file.lexically_normal()));
    auto content = readFile(file);
    if (!content && !content.error().is(Cause::NotFound))
        return fail(content.error());
    auto text = content.value_or("");
    change(text);
    return text == content.value_or("") ? Result<>() : replaceFile(file, text, Access::Ordinary);
}

Result<> excludeFromGit(Context const& context, Path const& folder, std::vector<std::string> const& patterns)
{
    return changeIgnoredFiles(context, folder, [&](std::string& text) {
        for (auto const& pattern : patterns) {
            auto const lines = text::split(text, '\n');
            if (std::ranges::none_of(lines, [&](std::string_view line) { return text::trim(line) == pattern; }))
                text += fmt::format("\n{}\n", pattern);
        }
    });
}

Result<> includeInGit(Context const& context, Path const& folder, std::string_view pattern)
{
    return changeIgnoredFiles(context, folder, [&](std::string& text) {
        // Ours follow an empty line, or the beginning of the file. Others are the user's.
        text = text::replaceAll("\n" + text, fmt::format("\n\n{}\n", pattern), "\n").substr(1);
    });
}

} // namespace zelvik::git
