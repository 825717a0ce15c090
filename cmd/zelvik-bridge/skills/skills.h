// The organisation's skills: their cache, its sync with the cloud, and their delivery to assistants.
#pragma once

#include "skills/skill_delivery.h"

namespace zelvik::skills {

class Skills {
public:
    Skills(ConfigStore const& config, Tasks& tasks, Log& log)
        : tasks_(tasks)
        , sync_(config, cache_, log)
        , delivery_(config, cache_, sync_, tasks)
    {
    }

    void start() { tasks_.start("skill sync", std::bind_front(&SkillSync::runSkillSyncLoop, &sync_)); }
    void onSignedIn() { sync_.onSignedIn(); }

    skillCache const& cache() const { return cache_; }
    SkillSync& sync() { return sync_; }
    SkillDelivery& delivery() { return delivery_; }

private:
    Tasks& tasks_;
    skillCache cache_;
    SkillSync sync_;
    SkillDelivery delivery_;
};

} // namespace zelvik::skills
