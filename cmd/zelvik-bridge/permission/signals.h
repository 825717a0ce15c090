// What a coding agent's tool call does, as far as the permission rules look at it.
#pragma once

#include "base/json.h"

namespace zelvik::permission {

// The values of permissionSignals::PathScopes, strongest first.
namespace pathScope {
inline constexpr char secrets[] = "secrets";
inline constexpr char outsideWorktree[] = "outside-worktree";
inline constexpr char insideWorktree[] = "inside-worktree";
}

struct permissionSignals {
    std::string Tool;                    // as the agent named it
    std::string Command;                 // of the tool "Bash"
    std::vector<std::string> PathScopes; // of each path that the call names; a command has one or two
    bool Network = false;
    std::int64_t WriteSize = 0; // in bytes
};

// Judges paths as texts, in Windows' and Unix' form. Without a worktree, every path is outside.
permissionSignals deriveSignals(std::string_view tool, json::Object const& input, std::string_view worktree);
std::string_view classifyPath(std::string_view path, std::string_view worktree);

std::string_view primaryScope(permissionSignals const&); // the strongest

// What an approval for the rest of the session covers: "Bash:npm:inside-worktree", "Read:outside-worktree".
std::string sessionSignature(permissionSignals const&);

bool isTool(std::string_view name, std::vector<std::string> const& tools); // in any letter case

inline std::vector<std::string> const readOnlyTools { "Read", "Glob", "Grep", "LS", "NotebookRead" };
bool isReadOnlyTool(std::string_view name);

} // namespace zelvik::permission
