// Where the GPU drivers' libraries may be installed. They are only looked for: loading one starts the driver.
#pragma once

#include "platform/files.h"

#include <vector>

namespace zelvik {

std::vector<Path> cudaRuntimePaths();
std::vector<Path> vulkanRuntimePaths();

} // namespace zelvik
