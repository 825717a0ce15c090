// Which build this is.
#pragma once

#include <string>

namespace zelvik {

struct BuildStamps {
    std::string Version;
    std::string GitCommit;
    std::string BuildDate;
};

} // namespace zelvik
