// How freely a coding tool may act in a run.
#pragma once

#include <string>
#include <string_view>

namespace zelvik::permission {

namespace Posture {
inline constexpr char ask[] = "ask";
inline constexpr char acceptEdits[] = "auto-accept-edits";
inline constexpr char automatic[] = "auto"; // the default
inline constexpr char outward[] = "auto-outward";
}

bool isKnownPosture(std::string_view name); // exactly as written above

// Trimmed and in lower case. Any other word becomes "auto".
std::string normalizePosture(std::string_view name);

} // namespace zelvik::permission
