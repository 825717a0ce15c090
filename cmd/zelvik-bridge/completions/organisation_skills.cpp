/*
 * Supplies the organisation's skills that go into a prompt, as fetchers that do their work when
 * called. A fetcher reads the local skill cache and refreshes it once if something is lacking, or
 * it takes the skills from approved snapshots without touching the cache. fetchOrgSkills runs a
 * fetcher and trims its list to what a prompt may hold.
 */
#include "completions/organisation_skills.h"

#include "base/text.h"

#include <algorithm>

namespace zelvik::completions {

namespace {

constexpr std::size_t maxOrgSkills = 12;

std::string skillDisplayName(skills::cachedSkill const& skill)
{
    return text::firstNonBlank({ skill.Name, skill.Key });
}

Skill forPrompt(skills::Skill const& skill)
{
    return { skill->ID, skillDisplayName(*skill), skill->Body, skill->Version };
}

// In the order of the ids; without ids, the skills that are always on.
std::vector<Skill> snapshotReviewSkills(skills::skillCache const& cache, std::vector<std::uint64_t> const& ids)
{
    auto cached = cache.snapshot();
    std::vector<Skill> selected;
    // No ids means no particular wish, so triggered skills are left out here.
    if (ids.empty()) {
        std::ranges::transform(cached.alwaysOn, std::back_inserter(selected), forPrompt);
        return selected;
    }
    // Extends the local snapshot, not the cache. Always-on skills come first and so win if an id
    // occurs in both lists.
    auto& all = cached.alwaysOn;
    all.insert(all.end(), cached.triggered.begin(), cached.triggered.end());
    for (auto const id : ids) {
        auto const found = std::ranges::find_if(all, [&](auto const& skill) { return skill->ID == id; });
        // An unknown id is skipped without an error; callers find the gap with firstMissing.
        if (found != all.end())
            selected.push_back(forPrompt(*found));
    }
    return selected;
}

std::optional<std::uint64_t> firstMissing(std::vector<Skill> const& skills, std::vector<std::uint64_t> const& ids)
{
    for (auto const id : ids) {
        if (std::ranges::find(skills, id, &Skill::ID) == skills.end())
            return id;
    }
    // Also the answer for an empty list of ids, where nothing can be missing.
    return std::nullopt;
}

Result<std::vector<Skill>> approvedSkills(
    std::vector<std::uint64_t> const& ids, std::vector<runs::Instruction> const& snapshots)
{
    std::vector<Skill> approved;
    for (auto const id : ids) {
        // A snapshot without a version or a body does not count, and the search goes on to a later
        // one with the same id. One id without a usable snapshot fails the whole list.
        auto const found = std::ranges::find_if(snapshots, [&](auto const& snapshot) {
            return snapshot.SkillID == id && snapshot.Version > 0 && !text::isBlank(snapshot.Body);
        });
        if (found == snapshots.end())
            return fail("approved gate skill {} is unavailable", id);
        approved.push_back({ id, found->Name, found->Body, found->Version });
    }
    return approved;
}

} // namespace

Result<std::vector<Skill>> fetchOrgSkills(Context const& context, orgSkillFetcher const& fetch)
{
    // A null fetcher stands for "no skills wanted" and is not an error.
    if (!fetch)
        return std::vector<Skill>();
    auto skills = TRY(fetch(context));
    // A skill with either a name or a body is kept. Blank ones go before the limit is applied, so
    // they take no places: of 15 with 2 blank, 13 remain and 12 are returned.
    std::erase_if(skills, [](Skill const& skill) { return text::isBlank(skill.Name) && text::isBlank(skill.Body); });
    // The minimum keeps resize from padding a shorter list with empty skills.
    skills.resize(std::min(skills.size(), maxOrgSkills));
    return skills;
}

orgSkillFetcher OrganisationSkills::newOrgSkillFetcher(std::vector<std::uint64_t> ids)
{
    // Checked when the fetcher is made, not when it runs. Without a token, named skills give a
    // fetcher that fails, while no ids give a null one.
    if (text::isBlank(config_.snapshot().access_token)) {
        if (ids.empty())
            return nullptr;
        return [](Context const&) -> Result<std::vector<Skill>> {
            return fail("configured review skills require an authenticated skill session");
        };
    }
    // Captures this, so the fetcher must not outlive the object.
    return [this, ids = std::move(ids)](Context const& context) -> Result<std::vector<Skill>> {
        auto skills = snapshotReviewSkills(cache_, ids);
        if (skills.empty() || firstMissing(skills, ids)) {
            (void)sync_.RefreshSkills(context); // the cache may still have all that is needed
            skills = snapshotReviewSkills(cache_, ids);
        }
        // Looks again after the refresh. Without ids this passes even if there are no skills, and
        // the result is an empty list.
        if (auto const missing = firstMissing(skills, ids))
            return fail("configured review skill {} is unavailable", *missing);
        return skills;
    };
}

orgSkillFetcher OrganisationSkills::gateSkillFetcher(
    std::vector<std::uint64_t> ids, std::optional<std::vector<runs::Instruction>> const& snapshots)
{
    // An absent list means that nothing was approved separately. A list that is present but empty
    // does count, and then an id fails as unavailable.
    if (!snapshots)
        return newOrgSkillFetcher(std::move(ids));
    // Copies the snapshots, so the fetcher stays usable after the caller's list is gone.
    return [ids = std::move(ids), snapshots = *snapshots](Context const&) { return approvedSkills(ids, snapshots); };
}

} // namespace zelvik::completions
