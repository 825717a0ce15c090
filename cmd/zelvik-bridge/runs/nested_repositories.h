// Git repositories inside the folder of a run: those that the tool has made there, and the project's submodules.
#pragma once

#include "git/linked_worktree.h"

namespace zelvik::runs {

// For a folder that was mounted into a container. Turns the repositories in it into ordinary folders. Their settings
// name programs that git would run on this computer, for example to find out whether the worktree has changed. So after
// a failure, run no git command that looks at the worktree's files.
Result<> removeNestedRepositories(Path const& worktree);

// A link to a commit of another repository, which git has in the place of a folder.
struct RepositoryLink {
    std::string path;
    std::string commit;
};

struct RepositoryLinks {
    std::vector<RepositoryLink> submodules; // that are checked out, from a repository that git has made for them
    std::vector<RepositoryLink> others;     // whose folder has a repository of another origin
    std::vector<std::string> misplaced;     // whose folder has no repository, but files that git doesn't ignore
};
Result<RepositoryLinks> findRepositoryLinks(Context const&, Path const& folder);

// Whether something in the folder or its submodules is not committed. Git would also look for changes in repositories
// that a coding tool has put in the place of a submodule, and run the filters that their settings name.
Result<bool> hasChanges(Context const&, Path const& folder);

// Stages all changes in the folder. The files of repositories in it are staged like others, and not as a link to a
// repository that nobody else has; files in the place of these links replace them. If some files can't be read, it
// stages the rest and fails.
Result<> stageAll(Context const&, Path const& folder, std::vector<RepositoryLink> const& links);

// Copies the commits that exist only in the submodules of the worktree to the main repository's own copy of the
// submodule, or into the main repository if it has none. There they are on the branch "<branch>-<submodule>".
Result<> keepSubmoduleCommits(Context const&, git::GitFolders const&, std::string_view branch);

} // namespace zelvik::runs
