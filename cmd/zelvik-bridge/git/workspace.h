// Checkouts on this computer.
#pragma once

#include "git/git.h"

namespace zelvik::git {

// Fails if git can't look at the folder within ten seconds. On a network drive that doesn't answer, neither git nor our
// own file operations would ever return.
Result<> checkAnswers(Context const&, Path const& folder);

// Fails unless the path is a folder that answers.
Result<> validateWorkspace(std::string const& path);

// Whether both paths name the same folder. The case of letters is ignored, and symbolic links are followed.
bool sameWorkspacePath(Path const&, Path const&);

// Equal for two paths exactly if they name the same folder by the rule above.
std::string workspaceKey(Path const&);

// The top folder of the checkout that the folder belongs to; the folder itself if there is none.
Path checkoutOf(Path const& folder);

// Fails if no branch is checked out.
Result<std::string> gitCurrentBranch(Context const&, Path const& folder);

// Whether the folder's remote "origin" is the repository with this address.
bool isCheckoutOf(Context const&, Path const& folder, std::string_view url);

// Whether the name is that of a commit, a branch or a tag that git knows.
bool isCommit(Context const&, Path const& folder, std::string_view name);

// Whether the branch exists in the checkout's repository.
bool hasBranch(Context const&, Path const& folder, std::string_view branch);

// The full name of a base branch: the local one, else that of origin. Git takes the short name for a tag if there is
// one of that name. The name of anything else, such as a commit, is returned unchanged.
std::string resolveBase(Context const&, Path const& folder, std::string_view base);

// Adds patterns to the repository's own list of ignored files, which is never committed. All worktrees of the
// repository share it.
Result<> excludeFromGit(Context const&, Path const& folder, std::vector<std::string> const& patterns);

// Removes a pattern that excludeFromGit() has added.
Result<> includeInGit(Context const&, Path const& folder, std::string_view pattern);

// Whether a branch or another name from outside would be an option or a forced update on git's command line.
inline bool isUnsafeName(std::string_view name)
{
    return name.starts_with('-') || name.starts_with('+');
}

} // namespace zelvik::git
