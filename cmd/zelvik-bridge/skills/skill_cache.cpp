/*
 * Holds the skills as an immutable map behind a shared pointer. Writers build a new map and
 * exchange the pointer under the mutex, so snapshot can copy the pointer and go through the map
 * without the lock.
 */
#include "skills/skill_cache.h"

namespace zelvik::skills {

skillCache::Snapshot skillCache::snapshot() const
{
    std::unique_lock lock(mutex_);
    auto const skills = byKey_;
    lock.unlock();

    Snapshot offered;
    for (auto const& [key, skill] : *skills) {
        if (!skill->Deleted)
            (skill->alwaysOn() ? offered.alwaysOn : offered.triggered).push_back(skill);
    }
    return offered;
}

bool skillCache::isEmpty() const
{
    std::lock_guard lock(mutex_);
    return byKey_->empty();
}

Skill skillCache::get(std::string_view key) const
{
    std::lock_guard lock(mutex_);
    auto const skill = byKey_->find(key);
    return skill == byKey_->end() ? nullptr : skill->second;
}

void skillCache::replaceAlwaysOn(ByKey skills)
{
    std::lock_guard lock(mutex_);
    // emplace leaves an existing key alone, so a skill that has just become always-on wins over
    // its old on-demand entry.
    for (auto const& [key, skill] : *byKey_) {
        if (!skill->alwaysOn())
            skills.emplace(key, skill);
    }
    byKey_ = std::make_shared<ByKey const>(std::move(skills));
}

void skillCache::replace(ByKey skills)
{
    // Declared before the lock, so the old map that the swap puts here is released after the
    // mutex.
    auto next = std::make_shared<ByKey const>(std::move(skills));
    std::lock_guard lock(mutex_);
    byKey_.swap(next);
}

} // namespace zelvik::skills
