// The version, commit and date of this build.
#pragma once

#include <string>

namespace zelvik {

struct BuildStamps {
    std::string Version;
    std::string GitCommit;
    std::string BuildDate;
};

} // namespace zelvik
