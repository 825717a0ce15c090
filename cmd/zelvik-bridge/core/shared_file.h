// Private files that all bridges of this user share, and how those that start together agree on their content.
#pragma once

#include "platform/files.h"

#include <string_view>

namespace zelvik {

// Nothing is there; an unreadable file is not missing.
bool isMissing(Path const&);

// Creates the file, with its folder, unless another bridge was faster. Whoever calls this must then read the file: what
// it wanted to write may not be what stands there.
Result<> createIfMissing(Path const&, std::string_view content);

// Held while completing a file that lacks something all bridges must agree on. Read the file again under it.
Result<FileLock> lockForCompletion(Path const&);

// Replaces the file whole or not at all, and makes its folder when missing.
Result<> savePrivately(Path const&, std::string_view content);

} // namespace zelvik
