#include "capture/resampler.h"

#include <cmath>

namespace zelvik {

static std::int16_t to_16_bits(float sample)
{
    if (std::isnan(sample))
        return 0;
    double const scaled = std::clamp(sample, -1.0f, 1.0f) * 32767.0;
    return static_cast<std::int16_t>(scaled + std::copysign(0.5, scaled)); // halves away from zero
}

void resample_to_16k(ResamplerState& state, std::span<float const> input, std::vector<std::int16_t>& output)
{
    if (input.empty())
        return;
    if (!state.primed) {
        state.primed = true;
        state.last = input.front();
        state.position = state.step;
        output.push_back(to_16_bits(state.last));
        input = input.subspan(1);
    }
    double position = state.position;
    float last = state.last;
    for (float const current : input) {
        for (; position <= 1.0; position += state.step)
            output.push_back(to_16_bits(static_cast<float>(position) * (current - last) + last));
        position -= 1.0;
        last = current;
    }
    state.position = position;
    state.last = last;
}

} // namespace zelvik
