// An organisation's skill, as the prompts of the autonomous lifecycle carry it.
#pragma once

#include <cstdint>
#include <string>

namespace zelvik::lifecycleprompt {

struct Skill {
    std::uint64_t ID = 0; // 0 for a skill without one
    std::string Name;
    std::string Body;
    std::int64_t Version = 0;
};

} // namespace zelvik::lifecycleprompt
