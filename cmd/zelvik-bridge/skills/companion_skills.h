// Skills that the companion command-line tool has installed as files for a coding tool already.
#pragma once

#include "platform/files.h"

#include <cstdint>
#include <map>
#include <string>

namespace zelvik::skills {

struct cliManagedSkill {
    std::int64_t Version = 0;
    std::uint64_t SkillID = 0;
    std::string ContentHash;

    bool operator==(cliManagedSkill const&) const = default;
};

// By skill key, for one cloud address and tenant. Only skills whose files still hold what was installed count. The
// folder is the tool's own, which holds one folder with a lock file for each place that it synced.
std::map<std::string, cliManagedSkill> cliManagedSkills(
    Path const& folder, std::string_view base, std::uint64_t tenant);

// Where the tool keeps its folder: XDG_CONFIG_HOME, else .config below the home folder. Empty when there is no home.
Path companionFolder();

// An address without blanks, slashes and "/api" at its end.
std::string canonicalSkillOrigin(std::string_view address);

} // namespace zelvik::skills
