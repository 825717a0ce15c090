// The skills, sub-agents and commands that a project has for Claude Code.
#pragma once

#include "platform/temporary_path.h"

#include <optional>

namespace zelvik::agentcli {

inline constexpr std::string_view pluginFolderPrefix = "zelvik-claude-plugin-";

struct ProjectPlugin {
    TemporaryPath folder; // keep it until Claude Code has ended
    Path root;            // of the plugin, in that folder
};

// Links to them as a plugin for Claude Code: the project's folder .claude itself could also start programs. Claude Code
// reads them, and the files that their text names, without asking, so what leads out of the project is left out.
// Nothing for a project that has none of them.
Result<std::optional<ProjectPlugin>> linkProjectPlugin(Path const& project);

} // namespace zelvik::agentcli
