// Helpers for the Windows Subsystem for Linux, where a user's development tools may be installed.
#pragma once

#include "base/context.h"

#include <string>
#include <string_view>
#include <vector>

namespace zelvik::launch {

// Converts a drive path: "C:\Users\me" becomes "/mnt/c/Users/me". Other paths are returned unchanged.
std::string wslPath(std::string_view path);

// Quotes the text as one word for a POSIX shell.
std::string posixQuote(std::string_view text);

// The installed distributions. Runs wsl.exe on every call, with a four-second timeout.
std::vector<std::string> wslDistros(Context const&);

} // namespace zelvik::launch
