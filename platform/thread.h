// Threads by the thousand.
#pragma once

#include "base/result.h"

#include <functional>

namespace zelvik {

// Runs the function on a thread that nobody joins. Its stack is too small for the huge pages that the system may give
// to larger ones, so a waiting thread keeps a few kilobytes of memory and not two megabytes.
Result<> startSmallThread(std::function<void()>);

} // namespace zelvik
