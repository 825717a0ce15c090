// Rules for the addresses of git repositories.
#pragma once

#include <string>
#include <string_view>

namespace zelvik::git {

// https, http, ssh, git and git@host:path addresses of at most 500 bytes, without white space.
bool isCloneableGitURL(std::string_view url);

// The name of the repository's folder and lock: "https://host/Team/My.Repo.git" gives "host-team-my-repo". Contains no
// user name or password.
std::string repoSlug(std::string_view url);

// Host and path in lowercase, to compare two addresses of one repository: "git@host:Owner/Repo.git" and
// "https://user:password@host/owner/repo/" both give "host/owner/repo".
std::string gitRemoteHostPath(std::string_view url);

// The repository's own name: "git@host:owner/repo.git" gives "repo".
std::string repoLastSegment(std::string_view url);

// The address as it may be shown: without a password, and without the user name of an HTTP address, which can be a
// token.
std::string withoutCredentials(std::string_view url);

// The part that all addresses of the same host begin with: "https://ada@host/owner/repo" gives "https://host/".
std::string hostAddress(std::string_view url);

// "user:password" of an HTTP address, decoded. Empty if it has no password.
std::string httpCredentials(std::string_view url);

} // namespace zelvik::git
