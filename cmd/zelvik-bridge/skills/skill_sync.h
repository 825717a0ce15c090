// Syncs the skill cache with the cloud, and reports which skills were delivered to an assistant.
#pragma once

#include "base/clock.h"
#include "base/log.h"
#include "cloud/account_loop.h"
#include "core/config_file.h"
#include "skills/shared_skills.h"

#include <condition_variable>
#include <optional>
#include <span>

namespace zelvik::skills {

struct skillManifestEntry;

class SkillSync {
public:
    SkillSync(ConfigStore const& config, skillCache& cache, Log& log, Clock& clock = systemClock())
        : config_(config)
        , cache_(cache)
        , log_(log)
        , clock_(clock)
    {
    }

    // Brings the cache up to date: first the skills that are always on. Only new versions are fetched, and only by one
    // of the bridges on this computer. On failure the cache is unchanged. A skill that can't be fetched is left out
    // until a later refresh. Returns how many of these a retry may bring.
    Result<std::size_t> RefreshSkills(Context const&);

    // While signed in, refreshes until all skills are there, and then on every event of the cloud's stream. If the
    // stream drops or a refresh fails, refreshes and reconnects a minute later. Returns when the context ends.
    void runSkillSyncLoop(Context const&);
    void onSignedIn();

    // Empties the cache if its skills are those of another account, and loads those of this one. The bridge of an
    // assistant learns of a sign-in only by looking.
    void followSignIn();

    // Waits until the first refresh has loaded the skills that are always on, or has failed. Returns immediately while
    // signed out.
    void awaitAlwaysOn(Context const&, Duration timeout);

    // Blocks for up to ten seconds; errors are only logged.
    void reportSkillDelivery(Context const&, cachedSkill const&, std::string_view action);

private:
    struct Refresh;
    Result<> checkOwner(Refresh const&) const;
    Result<> load(Context const&, Refresh&, std::span<skillManifestEntry const>) const;
    void save(SharedSkills const&, skillCache::ByKey const&) const;
    void announceAlwaysOn();
    void syncAccount(Context const&);
    bool refresh(Context const&, std::string_view trigger); // false if it has to be repeated; failures are logged
    Result<> streamSkillEvents(Context const&);

    ConfigStore const& config_;
    skillCache& cache_;
    Log& log_;
    Clock& clock_;
    cloud::AccountLoop loop_;

    std::mutex mutex_;                         // guards the next three
    std::optional<cloud::AccountOwner> owner_; // whose skills the cache has
    std::condition_variable_any loaded_;
    bool alwaysOnLoaded_ = false;
};

} // namespace zelvik::skills
