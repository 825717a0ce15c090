// Turns errno values into errors: "open /path: no such file or directory".
#pragma once

#include "base/result.h"

#include <cerrno>
#include <string_view>

namespace zelvik {

Error systemError(int number);

// An error from the current errno. Evaluating the arguments must not change errno.
template <class... Arguments>
std::unexpected<Error> failSystem(fmt::format_string<Arguments...> operation, Arguments&&... arguments)
{
    Error const error = systemError(errno);
    return fail(error.within(fmt::format(operation, std::forward<Arguments>(arguments)...)));
}

} // namespace zelvik
