// Environment variables, standard folders and system information.
#pragma once

#include "base/result.h"
#include "platform/files.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace zelvik {

// Empty if the variable is unset.
std::string environment(char const* name);
std::vector<std::string> environmentEntries(); // "NAME=value"
// Only while the program has one thread.
Result<> setEnvironment(char const* name, std::string const& value);

Result<Path> homeFolder();
Path temporaryFolder();
Result<Path> executablePath(); // of the running program

// The user's application data folders: APPDATA and LOCALAPPDATA, or else AppData/Roaming and AppData/Local in the home
// folder.
Result<Path> roamingDataFolder();
Result<Path> localDataFolder();

std::string hostName(); // trimmed; empty when it can't be read

struct UserID {
    unsigned user = 0;
    unsigned group = 0;
};
UserID currentUser(); // that this program runs as

Result<std::uint64_t> freeDiskBytes(Path const&); // for the calling user
Result<std::uint64_t> totalMemoryBytes();

inline constexpr char searchPathSeparator = ':';      // between the folders of PATH
inline constexpr std::string_view programSuffix = ""; // the file name extension of executables

// Looks up a program in PATH; a name with a slash is used as given. Relative PATH entries are ignored, because they
// would run files from the current working directory.
std::optional<Path> findProgram(std::string_view name, std::string_view searchPath = environment("PATH"));

} // namespace zelvik
