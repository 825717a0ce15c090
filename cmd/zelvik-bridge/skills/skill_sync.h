// Syncs the skill cache with the cloud, and reports which skills were delivered to an assistant.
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

    // Rebuilds the cache from the cloud. On failure the cache is unchanged. A skill that can't be fetched is left out
    // until a later refresh.
    Result<> RefreshSkills(Context const&);

    // While signed in, refreshes once and then on every event of the cloud's stream. If the stream drops, refreshes and
    // reconnects a minute later. Returns when the context ends.
    void runSkillSyncLoop(Context const&);

    // Waits for the loop's first refresh to finish. Returns immediately while signed out.
    void awaitFirstRefresh(Context const&, Duration timeout);

    // Blocks for up to ten seconds; errors are only logged.
    void reportSkillDelivery(Context const&, cachedSkill const&, std::string_view action);

private:
    bool refresh(Context const&, std::string_view trigger); // false after a failure, which is logged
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
