// From a device's rate to the 16,000 samples a second that speech recognition takes.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

namespace zelvik {

// Where a channel's sound stands between two blocks. Each channel has one, for as long as it records.
struct ResamplerState {
    explicit ResamplerState(unsigned rate)
        : step(std::max(rate, 1u) / 16000.0)
    {
    }

    double const step;   // from one output sample to the next, in input samples
    double position = 0; // of the next output sample, behind the last input sample
    float last = 0;
    bool primed = false;
};

// Appends to the output. Output samples lie on straight lines between input samples.
void resample_to_16k(ResamplerState&, std::span<float const> input, std::vector<std::int16_t>& output);

} // namespace zelvik
