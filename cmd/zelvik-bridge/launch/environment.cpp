#include "launch/environment.h"

#include <fmt/core.h>

namespace zelvik::launch {

std::vector<std::string> managedEnvList(EnvironmentAdditions const& additions)
{
    std::vector<std::string> entries;
    for (auto const& [name, value] : additions)
        entries.push_back(fmt::format("{}={}", name, value));
    return entries;
}

} // namespace zelvik::launch
