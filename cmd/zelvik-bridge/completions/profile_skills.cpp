/*
 * Turns a profile's skill references into the skills of a prompt. A reference with a body is
 * checked against its own hash; the ids of the others are fetched together and then looked up one
 * by one. The profile's skills are validated before extra skills are appended, so the extras get
 * only the room that is left.
 */
#include "completions/profile_skills.h"

#include "base/crypto.h"
#include "base/text.h"

#include <algorithm>
#include <set>

namespace zelvik::completions {

using namespace lifecycleprompt;
using runs::lifecycleProfileSkillReference;

namespace {

// A reference with a text is a snapshot of the skill.
Result<Skill> checkSnapshot(lifecycleProfileSkillReference const& reference)
{
    if (reference.Version < 1 || !text::equalsIgnoringCase(reference.ContentHash, crypto::sha256Hex(reference.Body)))
        return fail("profile skill {} snapshot is invalid", reference.AISkillID);
    return Skill { reference.AISkillID, reference.Name, reference.Body, reference.Version };
}

Result<Skill> findFetched(lifecycleProfileSkillReference const& reference, std::vector<Skill> const& fetched)
{
    auto const skill = std::ranges::find(fetched, reference.AISkillID, &Skill::ID);
    if (skill == fetched.end())
        return fail("profile skill {} is unavailable", reference.AISkillID);
    // Without a pinned version, whichever version was fetched is accepted.
    if (reference.PinnedVersion && *reference.PinnedVersion != skill->Version) {
        return fail("profile skill {} pinned version {} is unavailable in the desktop skill cache (current version {})",
            reference.AISkillID, *reference.PinnedVersion, skill->Version);
    }
    return *skill;
}

} // namespace

Result<std::vector<Skill>> lifecycleProfileSkills(Context const& context, OrganisationSkills& organisation,
    std::vector<lifecycleProfileSkillReference> references, std::vector<Skill> const& extra)
{
    if (references.empty())
        return extra;
    // Stable, so references with equal positions keep the order in which they were given.
    std::ranges::stable_sort(references, {}, &lifecycleProfileSkillReference::Position);

    std::set<std::uint64_t> seen;
    std::vector<std::uint64_t> toFetch;
    for (auto const& reference : references) {
        // Id 0 is not fetched, so a reference without body and id fails later in findFetched. A
        // repeated id is fetched once, but each reference to it still adds a skill.
        if (reference.Body.empty() && reference.AISkillID != 0 && std::ranges::count(toFetch, reference.AISkillID) == 0)
            toFetch.push_back(reference.AISkillID);
        seen.insert(reference.AISkillID);
    }
    std::vector<Skill> fetched;
    if (!toFetch.empty())
        fetched = TRY(fetchOrgSkills(context, organisation.newOrgSkillFetcher(toFetch)));

    std::vector<Skill> skills;
    for (auto const& reference : references)
        skills.push_back(TRY(reference.Body.empty() ? findFetched(reference, fetched) : checkSnapshot(reference)));
    TRY(ValidateSkills(skills));

    for (auto skill : extra) {
        // Extra skills with id 0 have no identity, so several of them can stay. Any other id is
        // taken once, and the profile's skill wins.
        if (skill.ID != 0 && !seen.insert(skill.ID).second)
            continue;
        skill.Body = text::tailLines(text::trim(skill.Body), maxSkillLines);
        skills.push_back(std::move(skill));
        // The count needs the whole list, so the skill is added first and taken out again if it is
        // too much. The loop ends there, even if a shorter skill follows.
        if (lifecycleSkillLines(skills) > maxSkillsLines) {
            skills.pop_back();
            break;
        }
    }
    return skills;
}

Result<> validateRenderedLifecycleSkills(std::string_view prompt, std::vector<Skill> const& required)
{
    if (!prompt.contains(renderLifecycleSkills(required)))
        return fail("required profile skills were truncated from the lifecycle prompt");
    return {};
}

} // namespace zelvik::completions
