// The skills that a stage's prompt must contain, and those that it has room for.
#pragma once

#include "completions/organisation_skills.h"
#include "runs/lifecycle_profile.h"

namespace zelvik::completions {

// The profile's skills, as many as it references, followed by the extra skills that fit. Fails if one of the profile's
// is missing, has changed or doesn't fit.
Result<std::vector<Skill>> lifecycleProfileSkills(Context const&, OrganisationSkills&,
    std::vector<runs::lifecycleProfileSkillReference>, std::vector<Skill> const& extra);

// Fails unless the prompt contains the skills in full.
Result<> validateRenderedLifecycleSkills(std::string_view prompt, std::vector<Skill> const& required);

} // namespace zelvik::completions
