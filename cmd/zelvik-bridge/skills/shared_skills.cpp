/*
 * Keeps one account's skills in a JSON file and hands them back only to the same owner: save
 * writes the API base, tenant and user next to the skills, and read compares these before it
 * returns any. Path and account are fixed at construction, so a later sign-in needs a new object.
 */
#include "skills/shared_skills.h"

#include "core/shared_file.h"

namespace zelvik::skills {

namespace {

struct SavedSkills {
    std::string api_base;
    std::uint64_t tenant_id = 0;
    std::uint64_t user_id = 0;
    std::vector<cachedSkill> skills;

    static constexpr auto fields = json::fields(json::field("api_base", &SavedSkills::api_base),
        json::field("tenant_id", &SavedSkills::tenant_id), json::field("user_id", &SavedSkills::user_id),
        json::field("skills", &SavedSkills::skills));
};

} // namespace

SharedSkills::SharedSkills(Config const& config)
    : path_(config.local_data_dir.empty() ? Path() : Path(config.local_data_dir) / "skills.json")
    , account_(config)
{
}

skillCache::ByKey SharedSkills::read() const
{
    skillCache::ByKey skills;
    auto const text = readFile(path_);
    auto const saved = text ? json::decode<SavedSkills>(*text).value_or(SavedSkills()) : SavedSkills();
    // A missing or undecodable file has become an empty SavedSkills, so the result is empty
    // whichever way this comparison goes.
    if (cloud::AccountOwner { saved.api_base, saved.tenant_id, saved.user_id } != account_.owner())
        return skills;
    for (auto const& skill : saved.skills)
        skills[skill.Key] = std::make_shared<cachedSkill const>(skill);
    return skills;
}

Result<> SharedSkills::save(skillCache::ByKey const& skills) const
{
    if (path_.empty())
        return {};
    SavedSkills saved { account_.base, account_.tenant, account_.user, {} };
    for (auto const& [key, skill] : skills)
        saved.skills.push_back(*skill);
    return savePrivately(path_, json::encode(saved));
}

Result<FileLock> SharedSkills::tryLock() const
{
    if (path_.empty())
        return fail("there is no data folder");
    // Locks skills.json.lock and not the data file, so read and save themselves need no lock.
    Path file = path_;
    file += ".lock";
    return FileLock::tryAcquire(file);
}

} // namespace zelvik::skills
