// An organisation's skills in the prompts of the autonomous lifecycle.
#pragma once

#include "base/result.h"

#include <cstdint>
#include <string>
#include <vector>

namespace zelvik::lifecycleprompt {

struct Skill {
    std::uint64_t ID = 0; // 0 for a skill without one
    std::string Name;
    std::string Body;
    std::int64_t Version = 0;

    bool operator==(Skill const&) const = default;
};

// What a prompt has room for. Texts are cut at their start.
inline constexpr std::size_t maxSkillLines = 80;
inline constexpr std::size_t maxSkillsLines = 300; // all skills of a prompt together

// The skills as a prompt shows them, each under its name. Nothing is cut.
std::string renderLifecycleSkills(std::vector<Skill> const&);
std::size_t lifecycleSkillLines(std::vector<Skill> const&);

// The same, cut to what a prompt has room for. The last skills survive.
std::string ClampSkills(std::vector<Skill> const&);

// Fails if ClampSkills() would cut any of them.
Result<> ValidateSkills(std::vector<Skill> const&);

// The base instructions, followed by the skills if there are any.
std::string Instructions(std::string_view base, std::vector<Skill> const&);

} // namespace zelvik::lifecycleprompt
