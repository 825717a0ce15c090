// Helpers for private files that several bridge processes may create or update concurrently.
#pragma once

#include "platform/files.h"

#include <string_view>

namespace zelvik {

// An unreadable file does not count as missing.
bool isMissing(Path const&);

// Creates the file and its folder unless the file exists. Read the file afterwards: another process may have created it
// first, with other content.
Result<> createIfMissing(Path const&, std::string_view content);

// Hold this while adding a missing value that all bridges must agree on, and read the file again under it.
Result<FileLock> lockForCompletion(Path const&);

// Replaces the file atomically, creating its folder if needed.
Result<> savePrivately(Path const&, std::string_view content);

} // namespace zelvik
