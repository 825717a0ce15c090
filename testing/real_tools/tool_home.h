// A home folder in which the real Claude Code, Codex and OpenCode are signed in with dummy keys and know only one
// model: testing/model_api/scripted_model.h.
#pragma once

#include "platform/files.h"

#include <string>
#include <string_view>
#include <vector>

namespace zelvik::testing {

bool areRealToolsInstalled(); // by scripts/real-tools

// Writes the tools' settings, and links to their programs and to basic utilities in the folder "bin". Returns the
// complete environment for them, to be used without the one that the test was started with. `temporary` is for TMPDIR
// and must not contain the home folder.
std::vector<std::string> prepareToolHome(Path const& home, Path const& temporary, std::string const& modelUrl);

// The command lines of the processes that were started with this home folder.
std::vector<std::string> processesWithHome(Path const&);

// Whether a file with this end of its name has the text. The tools save a conversation a moment after it went on.
bool isSaved(Path const& folder, std::string_view text, std::string_view nameEnd = "");

} // namespace zelvik::testing
