#include "containers/worktree_projection.h"

#include "base/text.h"

namespace zelvik::containers {

namespace {

constexpr std::string_view repositoryMount = "/repo-git";

struct GitFolders {
    Path worktree; // the worktree's own part of the repository
    Path common;
};

Path normalized(Path const& path)
{
    return text::trimRight(path.lexically_normal().native(), "/");
}

// Follows the ".git" file of a linked worktree.
Result<GitFolders> findGitFolders(Path const& worktree)
{
    auto const file = TRY(readFile(worktree / ".git"));
    auto target = text::trim(file);
    if (constexpr std::string_view key = "gitdir:"; target.starts_with(key))
        target = text::trim(target.substr(key.size()));
    if (target.empty())
        return fail("malformed .git file in {}", worktree.native());
    GitFolders folders { .worktree = normalized(worktree / target) };
    auto const common = readFile(folders.worktree / "commondir");
    folders.common = common ? normalized(folders.worktree / text::trim(*common)) : folders.worktree;
    return folders;
}

// The sections that git needs to read a repository. The others can contain addresses with passwords.
std::string publicSettings(std::string_view configuration)
{
    std::string kept;
    bool isPublic = false;
    for (auto const line : text::split(configuration, '\n')) {
        if (auto const start = text::toLower(text::trim(line)); start.starts_with('['))
            isPublic = start.starts_with("[core]") || start.starts_with("[extensions]");
        if (isPublic)
            kept.append(line) += '\n';
    }
    return kept;
}

} // namespace

Result<> WorktreeProjection::Close()
{
    return removeAll(temporary_);
}

Result<std::shared_ptr<WorktreeProjection>> ProjectWorktree(Path const& path)
{
    auto const worktree = normalized(path);
    std::error_code failure;
    auto const entry = std::filesystem::status(worktree / ".git", failure);
    if (!std::filesystem::exists(entry))
        return fail("not a git worktree: {}", failure ? failure.message() : "it has no .git entry");
    bool const isLinked = !std::filesystem::is_directory(entry);
    auto const folders = isLinked ? TRY(findGitFolders(worktree)) : GitFolders { worktree / ".git", worktree / ".git" };
    auto const inCommon = folders.worktree.lexically_relative(folders.common);
    if (inCommon.empty() || *inCommon.begin() == "..")
        return fail(
            "worktree git dir {} is outside common git dir {}", folders.worktree.native(), folders.common.native());

    auto const temporary = TRY(within("create container git overlay", makeTemporaryFolder("zelvik-sandbox-git-")));
    auto projection = std::make_shared<WorktreeProjection>(temporary);
    auto const overlay = [&](std::string const& name, std::string const& content, std::string const& target) {
        projection->Mounts.push_back({ temporary / name, target, true });
        return within("write container git overlay", createFile(temporary / name, content, Access::Private));
    };
    auto const& workdir = projection->Workdir;
    std::string const repository = isLinked ? std::string(repositoryMount) : workdir + "/.git";
    projection->Mounts = { { worktree, workdir }, { folders.common, repository, true } };
    if (isLinked)
        TRY(overlay("git", fmt::format("gitdir: {}\n", (repository / inCommon).native()), workdir + "/.git"));
    if (auto const configuration = readFile(folders.common / "config"))
        TRY(overlay("config", publicSettings(*configuration), repository + "/config"));
    // The submodules of other worktrees have configurations of their own.
    if (isLinked && std::filesystem::is_directory(folders.common / "modules", failure)) {
        TRY(within("create container git overlay", makeFolder(temporary / "modules", Access::Private)));
        projection->Mounts.push_back({ temporary / "modules", repository + "/modules", true });
    }
    // The worktree can seem to belong to another user.
    projection->Env = { "GIT_CONFIG_COUNT=1", "GIT_CONFIG_KEY_0=safe.directory", "GIT_CONFIG_VALUE_0=" + workdir };
    return projection;
}

} // namespace zelvik::containers
