// Publishes the branch of a finished run and opens a pull request.
#pragma once

#include "runs/run.h"

namespace zelvik::runs {

struct Promotion {
    std::string branch;
    std::string prURL;      // empty if "gh" is missing or failed; then the user can open one at compareURL
    std::string compareURL; // empty if the hosting service is unknown
};

inline constexpr ErrorKind errCannotPromote { "the run has nothing to publish" };

// Needs the run's lifecycle lock. Fails with errCannotPromote before anything is sent if the run doesn't allow it.
// Errors are safe to show.
Result<Promotion> promoteRun(Context const&, RunRecord const&);

// The repository's page; empty for a local path or an unknown scheme. Contains no user name or password.
std::string remoteWebURL(std::string_view remote);

// The page on which a pull request can be opened.
std::string compareURL(std::string_view webURL, std::string_view baseBranch, std::string_view branch);

// The first web address among the words of the text; empty if there is none.
std::string firstHTTPURL(std::string_view text);

} // namespace zelvik::runs
