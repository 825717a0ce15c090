// What a tool call does, as far as its name and input tell. Permission rules match on this.
#pragma once

#include "base/json.h"

namespace zelvik::permission {

namespace PathScope {
inline constexpr char secrets[] = "secrets"; // the strongest
inline constexpr char outsideWorktree[] = "outside-worktree";
inline constexpr char insideWorktree[] = "inside-worktree";
}

struct permissionSignals {
    std::string Tool;    // as the agent named it
    std::string Command; // of the tool "Bash"
    std::vector<std::string> Paths;
    std::vector<std::string> PathScopes; // one for each path; one or two for a command
    bool Network = false;
    std::int64_t WriteSize = 0; // bytes of new content
};

// Input values of an unexpected type are ignored.
permissionSignals deriveSignals(std::string_view tool, json::Object const& input, std::string_view worktree);

// A relative path is taken as one inside the worktree. The rules for drive letters and backslashes hold on every
// system, as the tool may run on another one.
std::string_view classifyPath(std::string_view path, std::string_view worktree);

// The strongest scope of the call.
std::string_view primaryScope(permissionSignals const&);

// The kind of call that a user's approval for the rest of the session covers: "Bash:npm:inside-worktree".
std::string sessionSignature(permissionSignals const&);

bool isReadOnlyTool(std::string_view name);

} // namespace zelvik::permission
