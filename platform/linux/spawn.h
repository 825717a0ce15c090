// Starting a program.
#pragma once

#include "platform/child_process.h"

namespace zelvik {

// The descriptors that become the child's standard streams.
struct StandardStreams {
    int input;
    int output;
    int errors;
    std::string terminal = {}; // instead of the descriptors: the device that becomes the child's controlling terminal
};

// The process becomes the leader of a new session and process group. The caller must reap it.
Result<int> spawn(Command const&, StandardStreams const&);

} // namespace zelvik
