// Brotli compression for the built-in pages, which are compressed at build time.
#pragma once

#include "base/result.h"

#include <string>
#include <string_view>

namespace zelvik {

Result<std::string> compress(std::string_view content);

// `size` is the uncompressed size.
Result<std::string> decompress(std::string_view compressed, std::size_t size);

} // namespace zelvik
