// Names of the branches that coding agents work on.
#pragma once

#include "base/result.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace zelvik::codebranch {

// A task as part of a branch name: lowercase letters, digits and hyphens, at most 32 characters; "task" if nothing
// remains.
std::string Slug(std::string_view task);

// The default branch of a run: "zelvik-agent/<slug>-<run number>-<UUID>".
Result<std::string> deriveBranchName(std::string_view task, std::uint64_t runNumber);

// The main branches of common projects. No run works on them or pushes to them.
bool isProtectedBranch(std::string_view branch);

// Replaces everything but ASCII letters and digits by single hyphens, in lowercase, without hyphens at the ends. At
// most `limit` characters.
std::string hyphenate(std::string_view text, std::size_t limit);

} // namespace zelvik::codebranch
