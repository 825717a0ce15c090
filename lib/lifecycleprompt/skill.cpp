#include "lib/lifecycleprompt/skill.h"

#include "base/text.h"

#include <algorithm>

namespace zelvik::lifecycleprompt {

namespace {

std::size_t lineCount(std::string_view text)
{
    return text.empty() ? 0 : std::size_t(std::ranges::count(text, '\n')) + 1;
}

std::string render(std::vector<Skill> const& skills, std::size_t maxLinesOfEach)
{
    std::string rendered;
    for (auto const& skill : skills) {
        auto const name = text::trim(skill.Name);
        auto const body = text::tailLines(text::trim(skill.Body), maxLinesOfEach);
        if (!name.empty())
            rendered += fmt::format("## {}\n", name);
        if (!body.empty())
            rendered += fmt::format("{}\n", body);
        if (!name.empty() || !body.empty())
            rendered += '\n';
    }
    return std::string(text::trimRight(rendered, "\n"));
}

} // namespace

std::string renderLifecycleSkills(std::vector<Skill> const& skills)
{
    return render(skills, std::string::npos);
}

std::size_t lifecycleSkillLines(std::vector<Skill> const& skills)
{
    return lineCount(renderLifecycleSkills(skills));
}

std::string ClampSkills(std::vector<Skill> const& skills)
{
    return std::string(text::tailLines(render(skills, maxSkillLines), maxSkillsLines));
}

Result<> ValidateSkills(std::vector<Skill> const& skills)
{
    for (auto const& skill : skills) {
        if (lineCount(text::trim(skill.Body)) > maxSkillLines)
            return fail("required profile skill {} exceeds the per-skill lifecycle prompt budget", skill.ID);
    }
    if (lifecycleSkillLines(skills) > maxSkillsLines)
        return fail("required profile skills exceed the lifecycle prompt budget");
    return {};
}

std::string Instructions(std::string_view base, std::vector<Skill> const& skills)
{
    auto const rendered = ClampSkills(skills);
    if (rendered.empty())
        return std::string(base);
    return fmt::format("{}\n\nROLE PROFILE SKILLS:\n{}", text::trim(base), rendered);
}

} // namespace zelvik::lifecycleprompt
