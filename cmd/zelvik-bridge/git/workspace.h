// Checkouts on this computer.
#pragma once

#include "git/git.h"

namespace zelvik::git {

// Fails unless the path is a folder.
Result<> validateWorkspace(std::string const& path);

// Whether both paths name the same folder. The case of letters is ignored, and symbolic links are followed.
bool sameWorkspacePath(Path const&, Path const&);

// Equal for two paths exactly if they name the same folder by the rule above.
std::string workspaceKey(Path const&);

// Fails if no branch is checked out.
Result<std::string> gitCurrentBranch(Context const&, Path const& folder);

// Whether the branch exists in the checkout's repository.
bool hasBranch(Context const&, Path const& folder, std::string_view branch);

// Adds a pattern to the repository's own list of ignored files, which is never committed. All worktrees of the
// repository share it.
Result<> excludeFromGit(Context const&, Path const& folder, std::string_view pattern);

// Whether a branch or another name from outside would be an option or a forced update on git's command line.
inline bool isUnsafeName(std::string_view name)
{
    return name.starts_with('-') || name.starts_with('+');
}

} // namespace zelvik::git
