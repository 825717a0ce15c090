// Converts device samples of any format and channel count to mono floats between -1 and 1.
#pragma once

#include <algorithm>
#include <concepts>
#include <cstdint>
#include <span>
#include <vector>

namespace zelvik {

template <std::floating_point Sample>
constexpr float sample_value(Sample sample)
{
    return static_cast<float>(sample);
}

template <std::integral Sample>
constexpr float sample_value(Sample sample)
{
    constexpr std::int64_t half = std::int64_t(1) << (8 * sizeof sample - 1);
    constexpr std::int64_t silence = std::signed_integral<Sample> ? 0 : half;
    return static_cast<float>(sample - silence) / static_cast<float>(half);
}

// Averages each frame. An incomplete last frame is averaged over the samples it has.
template <class Sample>
std::vector<float> to_mono(std::span<Sample const> samples, std::size_t channels)
{
    channels = std::max<std::size_t>(channels, 1);
    std::vector<float> mono;
    mono.reserve((samples.size() + channels - 1) / channels);
    while (!samples.empty()) {
        auto const frame = samples.first(std::min(channels, samples.size()));
        float sum = 0;
        for (auto const sample : frame)
            sum += sample_value(sample);
        mono.push_back(sum / static_cast<float>(frame.size()));
        samples = samples.subspan(frame.size());
    }
    return mono;
}

} // namespace zelvik
