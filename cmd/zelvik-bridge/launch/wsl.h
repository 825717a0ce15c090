// Linux inside Windows, where a user's development tools may live.
#pragma once

#include "base/context.h"

#include <string>
#include <string_view>
#include <vector>

namespace zelvik::launch {

// A drive path as Linux sees it there: "C:\Users\me" is "/mnt/c/Users/me". Any other path stays.
std::string wslPath(std::string_view path);

// As one word of a POSIX shell's command line.
std::string posixQuote(std::string_view text);

// The installed distributions. Asks the system anew each time, for at most four seconds.
std::vector<std::string> wslDistros(Context const&);

} // namespace zelvik::launch
