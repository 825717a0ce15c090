#include "sandbox/nested_repositories.h"

#include <vector>

namespace zelvik::sandbox {

void removeNestedRepositories(Path const& worktree)
{
    std::error_code failure;
    std::vector<Path> found;
    // Symbolic links are not followed.
    constexpr auto options = std::filesystem::directory_options::skip_permission_denied;
    for (std::filesystem::recursive_directory_iterator entry(worktree, options, failure), end; !failure && entry != end;
         entry.increment(failure)) {
        if (entry->path().filename() != ".git")
            continue;
        if (entry.depth() > 0)
            found.push_back(entry->path());
        entry.disable_recursion_pending();
    }
    for (auto const& repository : found)
        (void)removeAll(repository);
}

} // namespace zelvik::sandbox
