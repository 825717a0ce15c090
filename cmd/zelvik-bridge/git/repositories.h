// Local checkouts of repositories that the cloud names by their address.
#pragma once

#include "base/keyed_lock.h"
#include "core/config_file.h"
#include "git/git.h"

namespace zelvik::git {

// Thread-safe. Work on one repository runs one at a time, whatever folder it is in.
class Repositories {
public:
    explicit Repositories(ConfigStore const& config)
        : config_(config)
    {
    }

    // These clone the repository, or refresh the checkout that is there, and return its folder. With a branch, they
    // also check it out and pull. They take as long as something arrives. The URL must be cloneable
    // (isCloneableGitURL). An error can contain the URL with its password: see sanitizeCodeAgentGitDiagnostic().
    Result<Path> cloneOrUpdateRepo(Context const&, std::string const& url, std::string const& branch);
    Result<Path> cloneOrUpdateRepoInRoot(
        Context const&, std::string const& url, std::string const& branch, std::string const& root);

    // Where cloneOrUpdateRepo() keeps the checkout, whether or not it exists.
    Path checkoutFolder(std::string_view url) const;

private:
    Result<Path> cloneOrUpdateRepoAt(
        Context const&, std::string const& url, std::string const& branch, Path const& root, std::string const& name);

    ConfigStore const& config_;
    KeyedLock repoOperations_; // by the repository's slug
};

// Asks origin for its default branch. If that can't be determined, forgets the one that was known before.
Result<> refreshRepoRemoteHead(Context const&, Path const& checkout);

} // namespace zelvik::git
