#include "runs/worktree_path.h"

namespace zelvik::runs {

bool leadsThroughLink(Path const& worktree, Path const& path)
{
    std::error_code failure;
    for (auto part = path; !part.empty(); part = part.parent_path()) {
        if (std::filesystem::is_symlink(worktree / part, failure))
            return true;
    }
    return false;
}

} // namespace zelvik::runs
