// A repository's own rules for changes, as its base branch has them. The build under review can't change these.
#pragma once

#include "git/git.h"

namespace zelvik::lifecycle {

struct BaseConventions {
    std::string rules;  // the Markdown files in the folder "rules", each under its path
    std::string claude; // CLAUDE.md
};

// Empty texts for what the branch doesn't have.
BaseConventions readBaseReviewCriteria(Context const&, Path const& folder, std::string_view baseBranch);

} // namespace zelvik::lifecycle
