// The environment in which tools are found and started, and what a tool gets in addition.
#pragma once

#include "services/codingtools/environment.h"

#include <map>

namespace zelvik::launch {

using codingtools::Environment;

// Variables that a tool gets in addition, by name.
using EnvironmentAdditions = std::map<std::string, std::string>;

// "NAME=value" for each, ordered by name.
std::vector<std::string> managedEnvList(EnvironmentAdditions const&);

} // namespace zelvik::launch
