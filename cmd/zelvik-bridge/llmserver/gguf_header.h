// What the beginning of a GGUF file says about its model.
#pragma once

#include "platform/files.h"

#include <cstdint>
#include <optional>
#include <string>

namespace zelvik::llmserver {

struct GgufHeader {
    std::string architecture;
    // How the model makes one vector of a text. Models that write text have none.
    std::optional<std::uint32_t> poolingType;
};

inline constexpr std::uint32_t poolingNone = 0;
inline constexpr std::uint32_t poolingMean = 1;
inline constexpr std::uint32_t poolingFirst = 2;
inline constexpr std::uint32_t poolingRank = 4; // the model only rates how well a text answers a question

// A file that is unreadable or of another format has no architecture.
GgufHeader readGgufHeader(Path const&);

} // namespace zelvik::llmserver
