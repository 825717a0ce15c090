#include "lifecycle/review_context.h"

#include "base/text.h"

namespace zelvik::lifecycle {

namespace {

constexpr std::size_t maxReviewCharacters = 48'000;
constexpr std::string_view truncated = "[... earlier review context truncated to fit the size budget ...]\n";

} // namespace

std::string promptSection(std::string_view heading, std::string_view content, Extent room, std::string_view filler)
{
    auto const lines = text::tailLines(text::trim(content), room.lines);
    return fmt::format(
        "{}\n{}\n", heading, lines.empty() ? std::string(filler) : clampRunes(std::string(lines), room.characters));
}

std::string skillsSection(std::vector<lifecycleprompt::Skill> const& skills)
{
    auto const rendered = lifecycleprompt::ClampSkills(skills);
    return rendered.empty() ? "" : fmt::format("ORG CODING SKILLS (supplementary guidance):\n{}\n", rendered);
}

std::string buildReviewContext(
    std::string_view diff, BaseConventions const& base, std::vector<lifecycleprompt::Skill> const& skills)
{
    auto context = promptSection(
        "REPOSITORY CODING CONVENTIONS (rules/, from the base branch - the bar this change must meet):", base.rules,
        { 400, unlimited }, "(none provided)");
    context += '\n';
    context += promptSection(
        "CLAUDE.md PROJECT INSTRUCTIONS (from the base branch):", base.claude, { 200, unlimited }, "(none provided)");
    if (auto const section = skillsSection(skills); !section.empty())
        context += "\n" + section;
    context += '\n';
    context += promptSection("GIT DIFF UNDER REVIEW:", diff, { 600, unlimited }, emptyDiff);
    return clampRunes(std::move(context), maxReviewCharacters);
}

std::string clampRunes(std::string text, std::size_t count)
{
    auto const characters = text::characterCount(text);
    if (characters <= count)
        return text;
    auto const note = count > truncated.size() ? truncated : std::string_view();
    auto const cut = text::firstCharacters(text, characters - (count - note.size())).size();
    return text.replace(0, cut, note);
}

} // namespace zelvik::lifecycle
