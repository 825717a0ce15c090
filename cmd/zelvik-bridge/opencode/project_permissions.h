// What a project's own settings deny OpenCode, or let it ask first.
#pragma once

#include "base/json.h"
#include "platform/files.h"

namespace zelvik::opencode {

// The given permissions, made stricter by those of the project. What the project allows is asked about where it limits
// a broader rule of its own, as the permission rules then decide, and else stays out.
json::Value withProjectPermissions(json::Object const& permissions, Path const& project);

} // namespace zelvik::opencode
