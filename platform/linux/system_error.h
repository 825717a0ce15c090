// Failures of system calls as errors: "open /path: no such file or directory".
#pragma once

#include "base/result.h"

#include <cerrno>
#include <string_view>

namespace zelvik {

Error systemError(int number);

// The failure of the call that was just made. The arguments must not change errno on their way here.
template <class... Arguments>
std::unexpected<Error> failSystem(fmt::format_string<Arguments...> operation, Arguments&&... arguments)
{
    Error const error = systemError(errno);
    return fail(error.within(fmt::format(operation, std::forward<Arguments>(arguments)...)));
}

} // namespace zelvik
