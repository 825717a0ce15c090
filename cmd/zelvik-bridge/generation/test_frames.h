// For tests that watch a generation.
#pragma once

#include "generation/active_generation.h"

namespace zelvik::testing {

// The frames that arrived since the last call. Does not wait.
inline std::vector<std::string> takeFrames(generation::Subscription const& subscription)
{
    std::vector<std::string> frames;
    for (auto const& frame : subscription.frames->drain())
        frames.push_back(*frame);
    return frames;
}

} // namespace zelvik::testing
