// How the built-in pages are stored: compressed once, when the program is built.
#pragma once

#include "base/result.h"

#include <string>
#include <string_view>

namespace zelvik {

Result<std::string> compress(std::string_view content);

// The size is that of the content, which whoever compressed it has kept.
Result<std::string> decompress(std::string_view compressed, std::size_t size);

} // namespace zelvik
