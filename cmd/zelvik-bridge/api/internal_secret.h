// The secret by which the processes of one bridge know each other on the loopback interface.
#pragma once

#include <string>
#include <string_view>

namespace zelvik::api {

inline constexpr std::string_view internalSecretHeader = "X-Zelvik-Internal-Secret";

// ZELVIK_INTERNAL_SECRET as whoever started this process set it, else one made for this process. Empty only when there
// is no randomness to be had; an empty secret matches nothing.
std::string const& internalLoopbackSecret();

// The header X-Zelvik-Internal-Secret as it was sent.
bool isInternalSecret(std::string_view header);

} // namespace zelvik::api
