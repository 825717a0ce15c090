// The model calls of the autonomous lifecycle.
#pragma once

#include "completions/organisation_skills.h"
#include "completions/stage.h"
#include "runtime/runtime.h"
#include "skills/skills.h"

namespace zelvik::completions {

// Thread-safe.
class Completions {
public:
    Completions(ConfigStore const&, runtime::Runtime&, skills::Skills&);

    // Runs the stage to its end. Ending the context ends the model call; its clean-up takes up to ten more seconds.
    StageResult run(Context const&, StageRequest const&);

    OrganisationSkills skills;

private:
    ConfigStore const& config_;
    runtime::Runtime& runtime_;
};

} // namespace zelvik::completions
