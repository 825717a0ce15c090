// Threads with small stacks, for when there may be thousands.
#pragma once

#include "base/result.h"

#include <functional>

namespace zelvik {

// Runs the function on a detached thread. Its stack is smaller than a huge page, so an idle thread uses a few kilobytes
// of memory instead of two megabytes.
Result<> startSmallThread(std::function<void()>);

} // namespace zelvik
