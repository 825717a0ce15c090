// What a project's own settings forbid its coding tool.
#pragma once

#include "base/json.h"
#include "platform/files.h"

namespace zelvik::agentcli {

// Rules as Claude Code writes them, such as "Read(./secrets/**)".
struct ProjectRules {
    json::Array deny;
    json::Array ask;
};

// From the settings for Claude Code in the folder. Nothing else of them may count: they could send the user's sign-in
// to another address, start programs or allow what the user should be asked, and an earlier run may have written them.
ProjectRules claudeProjectRules(Path const& folder);

} // namespace zelvik::agentcli
