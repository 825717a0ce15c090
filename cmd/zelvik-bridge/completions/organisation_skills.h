// The organisation's skills for the prompts of a build: those that it names, or those that are always on.
#pragma once

#include "core/config_file.h"
#include "lib/lifecycleprompt/skill.h"
#include "runs/build_request.h"
#include "skills/skill_sync.h"

namespace zelvik::completions {

using lifecycleprompt::Skill;

// Fetches skills. An empty function means that there are none to fetch.
using orgSkillFetcher = std::function<Result<std::vector<Skill>>(Context const&)>;

// At most 12 skills, without blank ones. No fetcher gives none.
Result<std::vector<Skill>> fetchOrgSkills(Context const&, orgSkillFetcher const&);

class OrganisationSkills {
public:
    OrganisationSkills(ConfigStore const& config, skills::skillCache const& cache, skills::SkillSync& sync)
        : config_(config)
        , cache_(cache)
        , sync_(sync)
    {
    }

    // The skills with these ids; without ids, those that are always on. The fetcher fails if one is missing. It must
    // not outlive this object.
    orgSkillFetcher newOrgSkillFetcher(std::vector<std::uint64_t> ids);

    // For a build's review and checks. With snapshots, an empty list included, only these count and the cloud is not
    // asked.
    orgSkillFetcher gateSkillFetcher(
        std::vector<std::uint64_t> ids, std::optional<std::vector<runs::Instruction>> const& snapshots);

private:
    ConfigStore const& config_;
    skills::skillCache const& cache_;
    skills::SkillSync& sync_;
};

} // namespace zelvik::completions
