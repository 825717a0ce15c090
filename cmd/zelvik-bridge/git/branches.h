// The branches of a repository.
#pragma once

#include "git/git.h"

namespace zelvik::git {

struct RemoteBranches {
    std::vector<std::string> names; // those with the latest commits first
    std::string defaultBranch;      // empty if unknown
};

// The branches of origin that the checkout knows.
Result<RemoteBranches> listRemoteBranches(Context const&, Path const& checkout);

// The local branches and those of origin, those with the latest commits first. If a name is both, the local one
// decides.
Result<std::vector<std::string>> listWorkspaceBranches(Context const&, Path const& checkout);

// Keeps a commit that may be on no branch on a new one, "<name>-<commit>", and returns its name.
Result<std::string> keepCommit(Context const&, Path const& repository, std::string_view name, std::string_view commit);

// The same, but only if no branch and no tag has the commit, apart from the ref that is about to lose it, if any. A
// stash doesn't count, as it is soon dropped. Returns an empty name if the commit is somewhere else.
Result<std::string> keepUniqueCommit(Context const&, Path const& repository, std::string_view name,
    std::string_view commit, std::string_view leavingRef = {});

} // namespace zelvik::git
