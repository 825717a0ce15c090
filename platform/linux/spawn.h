// Starting a program.
#pragma once

#include "platform/child_process.h"

namespace zelvik {

// The descriptors that become the child's standard streams.
struct StandardStreams {
    int input;
    int output;
    int errors;
};

// The process leads a session and a group of its own. It has to be reaped.
Result<int> spawn(Command const&, StandardStreams const&);

} // namespace zelvik
