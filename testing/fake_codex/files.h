// The files beside the fake codex program.
#pragma once

#include "platform/files.h"

namespace zelvik::testing {

inline Path scriptFileOf(Path const& program)
{
    return program.string() + ".script.json";
}

inline Path messagesFileOf(Path const& program)
{
    return program.string() + ".messages"; // one line for each message that it was sent
}

} // namespace zelvik::testing
