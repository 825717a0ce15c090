// Unpacking the zip archive of a web-UI bundle.
#pragma once

#include "platform/files.h"

#include <string_view>

namespace zelvik {

// Unpacks into the folder, which exists. Entries whose names lead outside it are passed over; links are unpacked as
// ordinary files. After a failure what was written so far stays. No web site comes near the size limit; an archive that
// was made to fill the disk does.
Result<> extract_bundle_zip(std::string_view archive, Path const& destination, std::uint64_t size_limit = 2u << 30);

} // namespace zelvik
