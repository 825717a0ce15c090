// Keeps the skill cache in step with the cloud, and tells the cloud which skills an assistant was given.
#pragma once

#include "base/clock.h"
#include "base/log.h"
#include "core/config_file.h"
#include "skills/skill_cache.h"

#include <condition_variable>

namespace zelvik::skills {

class SkillSync {
public:
    SkillSync(ConfigStore const& config, skillCache& cache, Log& log, Clock& clock = systemClock())
        : config_(config)
        , cache_(cache)
        , log_(log)
        , clock_(clock)
    {
    }

    // Rebuilds the cache from the cloud. A failure leaves it as it was; a skill that can't be fetched is missing until
    // a later refresh.
    Result<> RefreshSkills(Context const&);

    // While signed in: one refresh, then the cloud's event stream with a refresh for every event. When the stream
    // drops, a refresh and a new stream a minute later. Returns when the context ends.
    void runSkillSyncLoop(Context const&);

    // Waits until the loop's first refresh has ended, when there is a sign-in to refresh with.
    void awaitFirstRefresh(Context const&, Duration limit);

    // Waits for the cloud's answer, up to ten seconds; a failure is only logged.
    void reportSkillDelivery(Context const&, cachedSkill const&, std::string_view action);

private:
    bool refresh(Context const&, std::string_view occasion); // false after a failure, which is logged
    Result<> streamSkillEvents(Context const&);

    ConfigStore const& config_;
    skillCache& cache_;
    Log& log_;
    Clock& clock_;

    std::mutex mutex_; // guards firstRefreshDone_
    std::condition_variable_any refreshed_;
    bool firstRefreshDone_ = false;
};

} // namespace zelvik::skills
