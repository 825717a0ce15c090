// How long a capture waits for its channels.
#pragma once

#include "base/context.h"

namespace zelvik {

struct CaptureLimits {
    Duration start = std::chrono::seconds(10); // from one channel's start to the next
    Duration end = std::chrono::seconds(5);    // for all channels together
};

} // namespace zelvik
