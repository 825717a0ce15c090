// What the program asks of the computer it runs on.
#pragma once

#include "base/result.h"
#include "platform/files.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace zelvik {

// An unset variable and an empty one read the same: empty.
std::string environment(char const* name);
// Only while the program has one thread.
Result<> setEnvironment(char const* name, std::string const& value);

Result<Path> homeFolder();
Path temporaryFolder();
Result<Path> executablePath(); // of the running program

// The folders that a user's applications keep their data in. APPDATA and LOCALAPPDATA name them; without those they lie
// below the home folder, as AppData/Roaming and AppData/Local.
Result<Path> roamingDataFolder();
Result<Path> localDataFolder();

std::string hostName(); // trimmed; empty when it can't be read

Result<std::uint64_t> freeDiskBytes(Path const&); // for the calling user
Result<std::uint64_t> totalMemoryBytes();

inline constexpr char searchPathSeparator = ':';      // between the folders of PATH
inline constexpr std::string_view programSuffix = ""; // behind the name of a program's file

// The full path of a program, looked up in PATH; a name with a slash is taken as it stands. Nothing when there is none.
// Relative folders of PATH don't count: they would run whatever lies in the folder that we happen to work in.
std::optional<Path> findProgram(std::string_view name, std::string_view searchPath = environment("PATH"));

} // namespace zelvik
