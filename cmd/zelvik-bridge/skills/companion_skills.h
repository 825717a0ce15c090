// Finds the skills that the companion command-line tool has already installed as files for a coding tool.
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

// The installed skills of one cloud address and tenant, by key. Skills whose files were modified are left out. `folder`
// is the companion tool's folder, which has one subfolder with a lock file per sync target.
std::map<std::string, cliManagedSkill> cliManagedSkills(
    Path const& folder, std::string_view base, std::uint64_t tenant);

// The companion tool's folder, under XDG_CONFIG_HOME or else ~/.config. Empty if there is no home folder.
Path companionFolder();

// Removes surrounding white space, trailing slashes and a trailing "/api".
std::string canonicalSkillOrigin(std::string_view address);

} // namespace zelvik::skills
