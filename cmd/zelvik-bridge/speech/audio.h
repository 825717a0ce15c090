// Audio in live transcription is 16 kHz mono with signed 16-bit samples, stored little-endian.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace zelvik::speech {

inline constexpr int sampleRate = 16'000;

using Samples = std::vector<std::int16_t>;

Samples decodeSamples(std::string_view bytes); // an odd last byte is ignored

std::string encodeWAV(std::span<std::int16_t const>); // a complete WAV file

} // namespace zelvik::speech
