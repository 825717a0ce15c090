// Keeps git from pushing in the programs that a coding tool starts, whatever command, script or hook it is asked by.
#pragma once

#include <map>
#include <string>
#include <string_view>

namespace zelvik::git {

// Variables with which git refuses every push; fetching still works. They are for the tools of code runs: the bridge
// pushes itself, once the user has asked for a pull request. `inheritedCount` is the tool's GIT_CONFIG_COUNT, if it has
// one: settings of that kind are kept.
std::map<std::string, std::string> refusePushes(std::string_view inheritedCount = {});

} // namespace zelvik::git
