// Git commands that copy over the network. They may take hours; only their silence is limited.
#pragma once

#include "git/git.h"

namespace zelvik::git {

inline constexpr Duration longestSilence = std::chrono::minutes(2);

// Like gitRunEnv(), but ends git when it has neither reported anything nor changed the repository for the given time:
// the error then has Cause::DeadlineExceeded. Use "--progress" where git has it, so that it reports what the server
// does. The progress is no part of gitMessage().
Result<> transfer(Context const&, Path const& folder, GitOptions const&, std::vector<std::string> arguments,
    Duration silence = longestSilence);

// Runs "checkout" or "pull" with these arguments. Nothing but its silence ends it: git would leave a part of the files
// changed, and from then on refuse to switch because of them.
Result<> replaceFiles(Path const& folder, std::string command, std::vector<std::string> arguments,
    GitOptions const& = { .environment = nonInteractiveEnvironment() });

// Clones a repository with all its branches and checks out the given one, or the default one if it is empty. The folder
// appears when the clone is complete, also if the bridge is killed meanwhile. It may exist already if it is empty.
Result<> clone(Context const&, GitOptions const&, std::string const& url, std::string const& branch, Path const& folder,
    Duration silence = longestSilence);

} // namespace zelvik::git
