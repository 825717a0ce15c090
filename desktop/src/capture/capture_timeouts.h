// Timeouts for starting and stopping the channels.
#pragma once

#include "base/context.h"

namespace zelvik {

struct CaptureTimeouts {
    Duration start = std::chrono::seconds(10); // per channel
    Duration end = std::chrono::seconds(5);    // for all channels together
};

} // namespace zelvik
