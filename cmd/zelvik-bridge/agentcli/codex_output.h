// The JSON lines that `codex exec --json` prints.
#pragma once

#include <string>
#include <string_view>

namespace zelvik::agentcli {

// The thread's id, which a later turn resumes; empty for every other line.
std::string codexSessionIDFromJSONLine(std::string_view line);

// What the tool is doing, for the user; empty for a line that tells nothing new.
std::string_view codexProgressFromJSONLine(std::string_view line);

} // namespace zelvik::agentcli
