// Checkouts that an outside program keeps up to date below the folder CODE_AGENT_WORKSPACES_ROOT.
#pragma once

#include "git/git.h"

namespace zelvik::git {

std::string codeAgentWorkspacesRoot(); // empty if there are none

// The checkout of the repository; empty if there is none.
Path findPreparedWorkspace(Context const&, std::string_view repoURL);

// Checks that the checkout contains the commit that the other program has promised, and returns it.
Result<std::string> resolvePreparedWorkspaceBase(
    Context const&, Path const& checkout, std::string_view baseBranch, std::string_view expectedSHA);

} // namespace zelvik::git
