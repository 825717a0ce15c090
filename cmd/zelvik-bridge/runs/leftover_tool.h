// Coding tools that a killed bridge has left running.
#pragma once

#include "runs/run_record.h"

namespace zelvik::runs {

// Environment entries by which killLeftoverTool() finds the tool of a run and whatever that has started.
std::vector<std::string> toolMarks(std::string const& runID, std::string const& folder);

// Kills what is left of the run's tool. Does nothing while the bridge that has started it is alive.
void killLeftoverTool(RunRecord const&);

} // namespace zelvik::runs
