// Where a path that a coding tool names lies.
#pragma once

#include <string_view>

namespace zelvik::permission {

namespace PathScope {
inline constexpr char secrets[] = "secrets"; // the strongest
inline constexpr char outsideWorktree[] = "outside-worktree";
inline constexpr char insideWorktree[] = "inside-worktree";
}

enum class PathUse { Read, Change, Remove };

// A relative path is taken as one inside the worktree. The rules for drive letters and backslashes hold on every
// system, as the tool may run on another one.
//
// What lies in a ".git" counts as outside, because it decides what git runs. Symbolic links are followed as far as they
// exist, but removing one leaves its target alone. To read, a link out of the worktree may be used: the project's
// dependencies are linked into it.
std::string_view classifyPath(std::string_view path, std::string_view worktree, PathUse = PathUse::Change);

// Whether a path or a command seems to name credentials.
bool pathLooksSecret(std::string_view);

} // namespace zelvik::permission
