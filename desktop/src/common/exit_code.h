// Exit codes as the shell reports them. A process that was killed by a signal has none.
#pragma once

#include "platform/child_process.h"

#include <optional>
#include <string>

namespace zelvik {

inline std::optional<int> exit_code(Exit const& exit)
{
    return exit.signal == 0 ? std::optional(exit.status) : std::nullopt;
}

// "Some(3)", or "None".
inline std::string exit_code_text(std::optional<int> code)
{
    return code ? fmt::format("Some({})", *code) : "None";
}

} // namespace zelvik
