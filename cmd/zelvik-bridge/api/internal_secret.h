// The secret that authenticates requests between the daemon and its child processes.
#pragma once

#include <string>
#include <string_view>

namespace zelvik::api {

inline constexpr std::string_view internalSecretHeader = "X-Zelvik-Internal-Secret";

// ZELVIK_INTERNAL_SECRET from the environment, else a random one that stays the same for the life of the process. Empty
// only if the random source fails; an empty secret matches nothing.
std::string internalLoopbackSecret();

// Checks the value of the X-Zelvik-Internal-Secret header.
bool isInternalSecret(std::string_view header);

} // namespace zelvik::api
