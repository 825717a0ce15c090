// Extracts the zip archive of a web-UI bundle.
#pragma once

#include "platform/files.h"

#include <string_view>

namespace zelvik {

// Extracts into an existing folder. Entries that would escape it are skipped; symbolic links become regular files. A
// failure leaves partial output behind. The size limit guards against zip bombs.
Result<> extract_bundle_zip(std::string_view archive, Path const& destination, std::uint64_t size_limit = 2u << 30);

} // namespace zelvik
