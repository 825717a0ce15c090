// Prepares the user's own checkout for a run, and the steps that this shares with a conversation's worktree.
#pragma once

#include "base/context.h"
#include "platform/files.h"

#include <string>

namespace zelvik::runs {

// Switches the checkout to the branch, which is created from the base if it doesn't exist, and returns the checkout.
// Refuses to touch a checkout with uncommitted changes.
Result<Path> setupLocalCheckout(
    Context const&, Path const& source, std::string const& branch, std::string const& baseBranch);

// The full name of the base branch: the local one, else that of origin.
Result<std::string> resolveStartPoint(Context const&, Path const& source, std::string_view baseBranch);

Result<> validThreadBranch(Context const&, std::string_view branch);

} // namespace zelvik::runs
