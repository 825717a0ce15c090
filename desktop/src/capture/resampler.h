// Resamples to the 16 kHz that speech recognition needs.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

namespace zelvik {

// The state that is carried from one block to the next. One per channel.
struct ResamplerState {
    explicit ResamplerState(unsigned rate)
        : step(std::max(rate, 1u) / 16000.0)
    {
    }

    double const step;   // from one output sample to the next, in input samples
    double position = 0; // of the next output sample, relative to the last input sample
    float last = 0;
    bool primed = false;
};

// Appends to `output`, using linear interpolation.
void resample_to_16k(ResamplerState&, std::span<float const> input, std::vector<std::int16_t>& output);

} // namespace zelvik
