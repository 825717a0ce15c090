// What ends when the bridge does: answers, tasks, recordings and programs in the pages' terminals.
#pragma once

#include "base/context.h"
#include "lib/bridge/bridge_config.h"

namespace zelvik {

// "a recording and 2 answers or tasks"; empty if nothing is running or no bridge answers within 2 s.
std::string describe_running_work(Context const&, Result<Path> const& bridge_config);

} // namespace zelvik
