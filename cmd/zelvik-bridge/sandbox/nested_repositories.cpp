#include "sandbox/nested_repositories.h"

#include <vector>

namespace zelvik::sandbox {

namespace fs = std::filesystem;

namespace {

// The tool may have taken its folders' permissions away, which would hide a repository or keep it from being removed.
void allowAccess(Path const& folder)
{
    std::error_code failure;
    if ((fs::status(folder, failure).permissions() & fs::perms::owner_all) != fs::perms::owner_all)
        fs::permissions(folder, fs::perms::owner_all, fs::perm_options::add, failure);
}

} // namespace

Result<> removeNestedRepositories(Path const& worktree)
{
    std::vector<Path> repositories;
    for (std::vector<Path> folders { worktree }; !folders.empty();) {
        auto const folder = std::move(folders.back());
        folders.pop_back();
        allowAccess(folder);
        std::error_code failure;
        for (fs::directory_iterator entry(folder, failure), end; !failure && entry != end; entry.increment(failure)) {
            auto const& path = entry->path();
            bool const isRepository = path.filename() == ".git";
            if (isRepository && folder == worktree)
                continue;
            if (isRepository)
                repositories.push_back(path);
            std::error_code ignored; // the entry may be gone
            if (!entry->is_symlink(ignored) && entry->is_directory(ignored))
                folders.push_back(path);
        }
        if (failure && failure != std::errc::no_such_file_or_directory) // something may still run there
            return fail("search {} for git repositories: {}", folder.native(), failure.message());
    }
    for (auto const& repository : repositories)
        TRY(removeAll(repository));
    return {};
}

} // namespace zelvik::sandbox
