// Proves that a model which may only read has left the workspace as it was.
#pragma once

#include "base/context.h"
#include "platform/files.h"

namespace zelvik::completions {

// A digest of all files of the folder, or of the commit, the changes and the untracked files if it belongs to a git
// repository. Ignored files of a repository don't count.
Result<std::string> lifecycleWorkspaceFingerprint(Context const&, std::string_view folder);

} // namespace zelvik::completions
