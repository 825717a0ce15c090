// What a reviewer reads: the repository's conventions, the skills and the diff.
#pragma once

#include "lib/lifecycleprompt/skill.h"
#include "lifecycle/base_conventions.h"

namespace zelvik::lifecycle {

// If the text gets too long, it is cut at its start, so that the diff survives.
std::string buildReviewContext(
    std::string_view diff, BaseConventions const&, std::vector<lifecycleprompt::Skill> const&);

// At most `count` characters: the last ones, behind a note about the cut if there is room for it.
std::string clampRunes(std::string text, std::size_t count);

// How much of a text a prompt has room for. The end is kept.
struct Extent {
    std::size_t lines;
    std::size_t characters;
};
inline constexpr std::size_t unlimited = std::string::npos;

// A heading with the end of the content below it, or with the filler if there is none.
std::string promptSection(std::string_view heading, std::string_view content, Extent, std::string_view filler = {});

// Empty without skills.
std::string skillsSection(std::vector<lifecycleprompt::Skill> const&);

inline constexpr std::string_view emptyDiff = "(empty diff - the agent produced no changes)";

} // namespace zelvik::lifecycle
